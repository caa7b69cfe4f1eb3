/*
 * Feeds handmade picture files to the size readers and checks the pixels they find, or NaN where
 * there is no size. The files are put together from hex pieces, and the common samples claim 400 ×
 * 300, which makes 120,000 pixels. Further tests put the size far into a file, turn a photo by its
 * notes and limit the work spent on a file that leads nowhere.
 */
import { expect, test } from "vitest";
import { fromHex, toB64, toHex, utf8 } from "@/utils/encoding";
import { files } from "../files";
import { pixelsOfBytes, pixelsOfDataUri, pixelsOfFile, sidesOfFile } from "./pictureSize";

const text = (letters: string) => toHex(utf8(letters));
const hex = (...parts: string[]) => fromHex(parts.join("").replaceAll(" ", ""));

/**
 * JPEG puts the height first: 012c is 300 and 0190 is 400.
 */
const SIZE_OF_JPEG = "ffc2 0011 08 012c 0190 03 012200 021101 031101";
/**
 * GIF puts the low byte first, so 9001 is 0x0190, or 400. The 80 announces the colour table of two
 * entries at the end.
 */
const GIF = `${text("GIF89a")} 9001 2c01 80 00 00 000000 ffffff`;
const FRAME = (width: string, height: string) => `2c 0000 0000 ${width} ${height} 00 02 02 4c01 00`;
const PNG = `89504e470d0a1a0a 0000000d ${text("IHDR")}`;
const WEBP = `${text("RIFF")} 00000000 ${text("WEBP")}`;

/**
 * Lossless and extended WebP store each side less one: 8f01 in the last is 0x018f, 399.
 */
const PICTURES: [kind: string, bytes: Uint8Array][] = [
  ["JPEG", hex("ffd8 ffe0 0004 0000 ffff db 0003 00", SIZE_OF_JPEG)],
  ["PNG", hex(PNG, "00000190 0000012c 08 02 000000")],
  ["GIF", hex(GIF, "21 f9 04 00000000 00", FRAME("9001", "2c01"), "3b")],
  ["lossy WebP", hex(WEBP, text("VP8 "), "00000000 000000 9d012a 9001 2c01")],
  ["lossless WebP", hex(WEBP, text("VP8L"), "00000000 2f 8fc14a00")],
  ["extended WebP", hex(WEBP, text("VP8X"), "0a000000 00 000000 8f0100 2b0100")],
];

test.each(PICTURES)("%s tells its 400 × 300 pixels, and less than a header doesn't", (_, bytes) => {
  expect(pixelsOfBytes(bytes)).toBe(120_000);
  expect(pixelsOfDataUri(`data:image/jpeg;base64,${toB64(bytes)}`)).toBe(120_000);
  // Both 0 and NaN pass, as neither is greater than 0.
  for (let length = 0; length < 10; length++) {
    expect(pixelsOfBytes(bytes.subarray(0, length)) > 0).toBe(false);
  }
});

// In the first, the part of length 4 is followed by 00 where the ff of the next marker belongs.
test.each<[string, Uint8Array]>([
  ["a JPEG whose parts don't follow each other", hex("ffd8 ffe0 0004 0000 00", SIZE_OF_JPEG)],
  ["a JPEG of no height", hex("ffd8 ffc0 0011 08 0000 ffff 03")],
  ["a GIF of unknown parts", hex(GIF, "99", FRAME("0100", "0100"))],
  ["a text", utf8("<svg width='9'/>")],
])("%s has no size", (_, bytes) => {
  expect(pixelsOfBytes(bytes)).toBeNaN();
});

test("the largest frame of a GIF counts, however late it comes", async () => {
  // 20,000 frames of 15 bytes put the large one 300,000 bytes into the file.
  const small = FRAME("0100", "0100").repeat(20_000);
  const uri = `${files.cacheDirectory}late.gif`;
  await files.writeBytes(uri, hex(GIF, small, FRAME("ffff", "ffff"), "3b"));
  expect(await pixelsOfFile(uri)).toBe(0xffff ** 2);
});

test("a photo with long notes about itself tells its size behind them", async () => {
  // The length fff0 counts its own two bytes. Four such parts push the size about 262,000 bytes
  // back.
  const notes = "ffe2 fff0".concat("00".repeat(0xfff0 - 2));
  const uri = `${files.cacheDirectory}notes.jpg`;
  await files.writeBytes(uri, hex("ffd8", notes.repeat(4), SIZE_OF_JPEG));
  expect(await pixelsOfFile(uri)).toBe(120_000);
});

/**
 * The same notes in both byte orders. The orientation, entry 0112 with the value 6, comes second,
 * so the reader has to get past another entry.
 */
const NOTES = {
  II: "49492a00 08000000 0200 0f01 0200 00000000 00000000 1201 0300 01000000 0600 0000",
  MM: "4d4d002a 00000008 0002 010f 0002 00000000 00000000 0112 0003 00000001 0006 0000",
};

test.each(Object.entries(NOTES))(
  "a photo lies as its notes say, in the order %s",
  async (_, notes) => {
    const uri = `${files.cacheDirectory}turned.jpg`;
    // The length 002c is 44: 2 for itself, 6 for the "Exif" mark, 34 for the notes and 2 for the
    // end.
    await files.writeBytes(
      uri,
      hex("ffd8 ffe1 002c", text("Exif\0\0"), notes, "0000", SIZE_OF_JPEG),
    );
    // Orientation 6 is a quarter turn, so the sides of the 400 × 300 frame are swapped.
    expect(await sidesOfFile(uri)).toEqual({ width: 300, height: 400 });
  },
);

test("a file made to be read for ages is given up soon", () => {
  for (const [start, part] of [
    ["ffd8", 0xff],
    [`${GIF} 21 fe`, 1],
  ] as const) {
    // 40 MiB of ff, which may fill the space before a marker, or of 01, which makes some 20
    // million comment blocks of one byte.
    const lie = new Uint8Array(40 << 20).fill(part);
    lie.set(hex(start));
    let reads = 0;
    // Counts each access to the array, to its length as well as to a byte.
    const counted = new Proxy(lie, { get: (bytes, place) => ++reads && Reflect.get(bytes, place) });
    expect(pixelsOfBytes(counted)).toBeNaN();
    expect(reads).toBeLessThan(2_000_000);
  }
});
