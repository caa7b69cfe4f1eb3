/*
 * Runs withInlinePictures over files written to the cache while a stub takes the place of the
 * picture editor, so that the data URI it builds is known beforehand.
 */
import { expect, test, vi } from "vitest";
import { files } from "@/platform/files";
import { utf8 } from "@/utils/encoding";
import { withInlinePictures } from "./inlinePictures";

vi.mock("@/platform/pictures", () => ({
  pictures: {
    async edit(uri: string) {
      await files.writeBytes(`${uri}.small`, utf8("small"));
      return { uri: `${uri}.small` };
    },
  },
}));

async function write(name: string, content: string): Promise<string> {
  const uri = files.cacheDirectory + name;
  await files.writeBytes(uri, utf8(content));
  return uri;
}

test("the decoy's photos stand in its messages, and its GIFs go on moving", async () => {
  // Both names end in .jpg, so it is the first four bytes, GIF8, that decide which one is left
  // alone.
  const [photo, gif] = [await write("a.jpg", "a photo"), await write("b.jpg", "GIF89a, moving")];
  const small = "data:image/jpeg;base64,c21hbGw=";
  const attachments = [photo, gif].map((uri) => ({ type: "image" as const, uri }));
  const several = await withInlinePictures({ type: "image", attachments });
  expect(several.attachments?.map(({ uri }) => uri)).toEqual([small, gif]);
  expect(await withInlinePictures({ type: "image", mediaUri: gif })).toMatchObject({
    mediaUri: gif,
  });
  // A GIF returns before the step that removes the original.
  expect(await files.readBytes(gif)).toEqual(utf8("GIF89a, moving"));
});
