/*
 * Guards the crop against a picture size that the platform reports too small, by running the real
 * size lookup on a written file and feeding the result through the crop geometry.
 */
import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { pictures } from "@/platform/pictures/index.native";
import { fromB64 } from "@/utils/encoding";
import { pictureOf } from "../../../../test/pictureOf";
import { cropPixels, firstCropBox } from "./cropBox";
import { getImageDisplayFrame } from "./place";

vi.mock("expo-image-manipulator", () => ({}));
/** As Android does: it halves a picture until no side is above 2048. */
vi.mock("react-native", () => ({
  Image: { getSize: async () => ({ width: 640, height: 1422 }) },
}));

// The frame is 320 wide, so a point stands for 4 pixels and the inset of 10 becomes 40. With the
// halved size from the mock it would come out as 20.
test("the frame on a tall screenshot encloses the same part in the picture itself", async () => {
  const uri = `${files.cacheDirectory}screenshot.png`;
  const [, bytes = ""] = pictureOf(1280, 2844).split(",");
  await files.writeBytes(uri, fromB64(bytes));
  const size = await pictures.size(uri);
  const frame = getImageDisplayFrame(size, { width: 412, height: 711 }); // a quarter as high
  expect(cropPixels(firstCropBox(frame), frame, size)).toEqual({
    ...{ x: 40, y: 40 },
    ...{ width: 1200, height: 2764 },
  });
});
