/*
 * Plants notes in small generated JPEG, PNG and WebP pictures and in a fixed GIF, runs them
 * through `withoutNotes`, and checks that the notes are gone. The result is then decoded by the
 * browser, so a file that lost a needed part fails too. Each builder takes a plain file and
 * returns one with notes in it.
 */
import { expect, test } from "vitest";
import { asPhoto, NOTES, tellsPlace } from "../../test/media/photo";
import { concatBytes, utf8 } from "./encoding";
import { withoutNotes } from "./pictureNotes";

/** Twice as wide as high. */
async function pictureAs(type: string): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(40, 20);
  canvas.getContext("2d")?.fillRect(0, 0, 20, 20);
  return new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer());
}

async function sides(file: Uint8Array | null): Promise<number[]> {
  // Null becomes an empty blob, which can't be decoded, so a refused file fails the test here.
  const { width, height } = await createImageBitmap(new Blob([new Uint8Array(file ?? [])]));
  return [width, height];
}

/**
 * Four bytes, of which the upper two stay zero: 300 gives 0, 0, 1, 44. Right only below 65536.
 */
const bigEndian = (value: number) => Uint8Array.of(0, 0, value >> 8, value & 255);

/** A comment that browsers skip. */
const inPng = (png: Uint8Array): Uint8Array =>
  concatBytes(
    ...[png.subarray(0, 33), bigEndian(NOTES.length), utf8("tEXt"), NOTES],
    ...[new Uint8Array(4), png.subarray(33)],
  );

const inWebp = (webp: Uint8Array): Uint8Array => {
  const notes = concatBytes(utf8("XMP "), bigEndian(NOTES.length).reverse(), NOTES);
  const file = concatBytes(webp, notes);
  // The length at byte 4 leaves out the first eight bytes. With the old value, `cleanWebp` would
  // stop before the added part and never meet it.
  new DataView(file.buffer).setUint32(4, file.length - 8, true);
  return file;
};

const GIF = Uint8Array.from(
  atob("R0lGODlhAgABAIAAAAAAAP///yH5BAAAAAAALAAAAAACAAEAAAICBAoAOw=="),
  (letter) => letter.charCodeAt(0),
);
/**
 * The notes' length has to fit one byte. A zero ends the comment, as it ends every chain of GIF
 * sub-blocks.
 */
const inGif = (gif: Uint8Array): Uint8Array =>
  concatBytes(
    ...[gif.subarray(0, 19), Uint8Array.of(0x21, 0xfe, NOTES.length), NOTES],
    ...[Uint8Array.of(0), gif.subarray(19)],
  );

/** A small picture in the file's first part, as it was before it was cut. */
const withPreview = (jpeg: Uint8Array): Uint8Array => {
  // A pixel takes three bytes, so one to three zeros fill up the last: 10 bytes of notes become
  // 12, which is 4 pixels in one row.
  const pixels = concatBytes(NOTES, new Uint8Array(3 - (NOTES.length % 3)));
  const head = Uint8Array.from(jpeg.subarray(0, 20));
  head.set([0, 16 + pixels.length], 4);
  head.set([pixels.length / 3, 1], 18);
  return concatBytes(head, pixels, jpeg.subarray(20));
};

// The photo's sides come out swapped because its orientation has to survive. In the third row a
// second picture follows the end of the first, and has to go.
test.each([
  ["image/jpeg", asPhoto, [20, 40]],
  ["image/jpeg", withPreview, [40, 20]],
  ["image/jpeg", (jpeg: Uint8Array) => concatBytes(jpeg, asPhoto(jpeg)), [40, 20]],
  ["image/png", inPng, [40, 20]],
  ["image/webp", inWebp, [40, 20]],
  ["image/gif", inGif, [2, 1]],
])("%s: the notes go, and the picture stays as it was", async (type, withNotes, expected) => {
  const file = withNotes(type === "image/gif" ? GIF : await pictureAs(type));
  expect(tellsPlace(file)).toBe(true);
  const clean = withoutNotes(file);
  expect(tellsPlace(clean ?? file)).toBe(false);
  expect(await sides(clean)).toEqual(expected);
  expect(withoutNotes(file.subarray(0, file.length / 3))).toBeNull();
});
