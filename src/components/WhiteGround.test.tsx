/*
 * Runs the whole way from a transparent picture to a JPEG on white, with the mounted component
 * doing the drawing, and reads pixels back from the result. A second test checks the detection of
 * transparency on WebP files.
 */
import { screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { files } from "@/platform/files";
import { drawOnWhite } from "@/platform/pictures/onWhite";
import { tellsTransparency } from "@/platform/pictures/transparency";
import { renderScreen } from "../../test/renderScreen";
import { WhiteGround } from "./WhiteGround";

/** Ink on a transparent ground, over half of it unless told else. */
async function drawing(inkWidth = 100, type = "image/png"): Promise<Uint8Array> {
  // The canvas is 200 wide and starts out transparent. An `inkWidth` of 100 fills the left half
  // with black; 200 leaves nothing to see through.
  const canvas = new OffscreenCanvas(200, 100);
  canvas.getContext("2d")?.fillRect(0, 0, inkWidth, 100);
  return new Uint8Array(await (await canvas.convertToBlob({ type, quality: 0.5 })).arrayBuffer());
}

async function brightness(uri: string): Promise<number[]> {
  const picture = await createImageBitmap(new Blob([new Uint8Array(await files.readBytes(uri))]));
  const pen = new OffscreenCanvas(picture.width, picture.height).getContext("2d");
  pen?.drawImage(picture, 0, 0);
  // Reads the red channel at mid-height, which is enough for black and white. Shares of 0.25 and
  // 0.75 fall on columns 50 and 150, one in the ink and one in the ground.
  const at = (share: number) =>
    pen?.getImageData(picture.width * share, picture.height / 2, 1, 1).data[0] ?? -1;
  return [at(0.25), at(0.75)];
}

test("dark ink on a transparent ground stands on white, and nothing stays on the page", async () => {
  const { container } = await renderScreen(<WhiteGround />);
  const [uri, to] = ["a.png", "b.jpg"].map((name) => files.cacheDirectory + name) as [
    string,
    string,
  ];
  await files.writeBytes(uri, await drawing());
  await drawOnWhite({ uri, width: 200, height: 100, quality: 0.9, to });
  // The defaults are the wrong way round on purpose: a missing value fails the checks below. These
  // leave some play, as JPEG changes colours slightly.
  const [ink = 255, ground = 0] = await brightness(to);
  expect(ink).toBeLessThan(10);
  expect(ground).toBeGreaterThan(245);
  await waitFor(() => expect(container.querySelector("img")).toBeNull());
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a WebP file tells whether something can be seen through it", async () => {
  const [holes, none] = await Promise.all([100, 200].map((ink) => drawing(ink, "image/webp")));
  expect([holes, none].map((file) => file && tellsTransparency(file))).toEqual([true, false]);
});
