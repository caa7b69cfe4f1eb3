import { files } from "@/platform/files";
import { bytesOfB64 } from "./encoding";

/**
 * How many pixels a picture has, read from its header before anything draws it: 41 KB can unfold to
 * gigabytes, and most pictures come from others. NaN for all but whole JPEG, PNG, WebP and GIF files,
 * so that no limit admits them.
 */

/** Cameras "of 50 megapixels" give 8192 × 6144. */
const MEGAPIXEL = 1 << 20;
export const PERSON_MAX_PIXELS = 4 * MEGAPIXEL;
export const PICTURE_MAX_PIXELS = 50 * MEGAPIXEL;

/** A photo's notes about itself come before its size. */
const HEAD_BYTES = 128 << 10;
const MAX_FILE_BYTES = 50 << 20;
/** No real file of that length has more. */
const MAX_PARTS = 300_000;

/** The byte at a place; undefined behind the end. */
type ByteAt = (place: number) => number | undefined;

/** A number of several bytes, the highest first; NaN behind the end. */
function big(at: ByteAt, place: number, length: number): number {
  let number = 0;
  for (let i = 0; i < length; i++) number = number * 256 + (at(place + i) ?? Number.NaN);
  return number;
}

/** The lowest first. */
const little = (at: ByteAt, place: number, length: number): number =>
  big((i) => at(place + length - 1 - i), 0, length);

const isAt = (at: ByteAt, place: number, text: string): boolean =>
  [...text].every((letter, i) => at(place + i) === letter.charCodeAt(0));

function pixelsOfJpeg(at: ByteAt): number {
  let place = 2;
  for (let part = 0; part < MAX_PARTS && at(place) === 0xff; part++) {
    const marker = at(place + 1) ?? 0;
    const tellsSize = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (tellsSize) return big(at, place + 5, 2) * big(at, place + 7, 2);
    if (marker === 0xff) place += 1;
    else if (marker < 0xc0 || (marker >= 0xd0 && marker <= 0xda)) break;
    else place += 2 + Math.max(2, big(at, place + 2, 2));
  }
  return Number.NaN;
}

const pixelsOfPng = (at: ByteAt): number =>
  isAt(at, 12, "IHDR") ? big(at, 16, 4) * big(at, 20, 4) : Number.NaN;

function pixelsOfWebp(at: ByteAt): number {
  const SIDE = 1 << 14;
  if (isAt(at, 12, "VP8X")) return (little(at, 24, 3) + 1) * (little(at, 27, 3) + 1);
  if (isAt(at, 12, "VP8L")) {
    const sides = little(at, 21, 4);
    return ((sides % SIDE) + 1) * ((Math.floor(sides / SIDE) % SIDE) + 1);
  }
  const isLossy = isAt(at, 12, "VP8 ");
  return isLossy ? (little(at, 26, 2) % SIDE) * (little(at, 28, 2) % SIDE) : Number.NaN;
}

/** Each frame tells its own size, which can be larger than the whole. */
function pixelsOfGif(at: ByteAt): number {
  const tableBytes = (flags = 0) => (flags & 0x80 ? 6 << (flags & 7) : 0);
  let pixels = little(at, 6, 2) * little(at, 8, 2);
  let place = 13 + tableBytes(at(10));
  for (let part = 0; part < MAX_PARTS; part++) {
    const kind = at(place);
    if (kind === 0x2c) {
      const [left = 0, top = 0, width = 0, height = 0] = [1, 3, 5, 7].map((i) =>
        little(at, place + i, 2),
      );
      pixels = Math.max(pixels, (left + width) * (top + height));
      place += 11 + tableBytes(at(place + 9));
    } else if (kind === 0x21) place += 2;
    else return kind === 0x3b || kind === undefined ? pixels : Number.NaN;
    for (let length = at(place); length && part < MAX_PARTS; part++) {
      place += 1 + length;
      length = at(place);
    }
    place += 1;
  }
  return Number.NaN;
}

const isGif = (at: ByteAt): boolean => isAt(at, 0, "GIF8");

function pixelsOf(at: ByteAt): number {
  if (big(at, 0, 2) === 0xffd8) return pixelsOfJpeg(at) || Number.NaN;
  if (isAt(at, 0, "\x89PNG\r\n\x1a\n")) return pixelsOfPng(at) || Number.NaN;
  if (isAt(at, 0, "RIFF") && isAt(at, 8, "WEBP")) return pixelsOfWebp(at) || Number.NaN;
  return isGif(at) ? pixelsOfGif(at) || Number.NaN : Number.NaN;
}

export const pixelsOfBytes = (bytes: Uint8Array): number => pixelsOf((place) => bytes[place]);

const INLINE = /^data:image\/(jpeg|jpg|png|webp|gif);base64,(?=[A-Za-z0-9+/]+={0,2}$)/;

export function pixelsOfDataUri(uri: string): number {
  const [start] = INLINE.exec(uri) ?? [];
  return start ? pixelsOf(bytesOfB64(uri, start.length)) : Number.NaN;
}

export async function pixelsOfFile(uri: string): Promise<number> {
  const head = await files.readBytes(uri, 0, HEAD_BYTES);
  const pixels = pixelsOfBytes(head);
  if (pixels > 0 && !isGif((place) => head[place])) return pixels;
  const { size } = await files.info(uri);
  if (size <= head.length) return pixels;
  return size > MAX_FILE_BYTES ? Number.NaN : pixelsOfBytes(await files.readBytes(uri));
}
