import { bytesOfB64 } from "@/utils/encoding";
import { files } from "../files";

/**
 * How large a picture is, read from its header before anything draws it: 41 KB can unfold to gigabytes,
 * and most pictures come from others. All but whole JPEG, PNG, WebP and GIF files have no sides, and NaN
 * pixels, so that no limit admits them.
 */

export interface Sides {
  width: number;
  height: number;
}

/** Cameras "of 50 megapixels" give 8192 × 6144. */
const MEGAPIXEL = 1 << 20;
export const PERSON_MAX_PIXELS = 4 * MEGAPIXEL;
export const PICTURE_MAX_PIXELS = 50 * MEGAPIXEL;
/** Much more at once, pixel by pixel, would end the app. */
export const SHARP_MAX_PIXELS = 16 * MEGAPIXEL;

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

/** Cameras write how a picture lies, and leave it as the lens has seen it. */
const TURN_TAG = 0x0112;
const MAX_NOTES = 1_000;

/** Whether its sides change places when it is shown. Undefined where `place` doesn't begin its notes. */
function liesOnItsSide(at: ByteAt, place: number): boolean | undefined {
  if (!isAt(at, place, "Exif\0\0")) return undefined;
  const start = place + 6;
  const read = isAt(at, start, "II") ? little : big;
  const list = start + read(at, start + 4, 4);
  const count = Math.min(MAX_NOTES, read(at, list, 2));
  for (let i = 0; i < count; i++) {
    const note = list + 2 + i * 12;
    if (read(at, note, 2) === TURN_TAG) return read(at, note + 8, 2) >= 5;
  }
  return false;
}

function sidesOfJpeg(at: ByteAt): Sides | null {
  let isTurned: boolean | undefined;
  let place = 2;
  for (let part = 0; part < MAX_PARTS && at(place) === 0xff; part++) {
    const marker = at(place + 1) ?? 0;
    const tellsSize = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (tellsSize) {
      const [height, width] = [big(at, place + 5, 2), big(at, place + 7, 2)];
      return isTurned ? { width: height, height: width } : { width, height };
    }
    if (marker === 0xe1) isTurned ??= liesOnItsSide(at, place + 4);
    if (marker === 0xff) place += 1;
    else if (marker < 0xc0 || (marker >= 0xd0 && marker <= 0xda)) break;
    else place += 2 + Math.max(2, big(at, place + 2, 2));
  }
  return null;
}

const sidesOfPng = (at: ByteAt): Sides | null =>
  isAt(at, 12, "IHDR") ? { width: big(at, 16, 4), height: big(at, 20, 4) } : null;

function sidesOfWebp(at: ByteAt): Sides | null {
  const SIDE = 1 << 14;
  if (isAt(at, 12, "VP8X")) return { width: little(at, 24, 3) + 1, height: little(at, 27, 3) + 1 };
  if (isAt(at, 12, "VP8L")) {
    const sides = little(at, 21, 4);
    return { width: (sides % SIDE) + 1, height: (Math.floor(sides / SIDE) % SIDE) + 1 };
  }
  if (!isAt(at, 12, "VP8 ")) return null;
  return { width: little(at, 26, 2) % SIDE, height: little(at, 28, 2) % SIDE };
}

const sidesOfGif = (at: ByteAt): Sides => ({ width: little(at, 6, 2), height: little(at, 8, 2) });

const productOf = (sides: Sides | null): number =>
  sides ? sides.width * sides.height : Number.NaN;

/** Each frame tells its own size, which can be larger than the whole. */
function pixelsOfGif(at: ByteAt): number {
  const tableBytes = (flags = 0) => (flags & 0x80 ? 6 << (flags & 7) : 0);
  let pixels = productOf(sidesOfGif(at));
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

function sidesOf(at: ByteAt): Sides | null {
  if (big(at, 0, 2) === 0xffd8) return sidesOfJpeg(at);
  if (isAt(at, 0, "\x89PNG\r\n\x1a\n")) return sidesOfPng(at);
  if (isAt(at, 0, "RIFF") && isAt(at, 8, "WEBP")) return sidesOfWebp(at);
  return isGif(at) ? sidesOfGif(at) : null;
}

const pixelsOf = (at: ByteAt): number =>
  (isGif(at) ? pixelsOfGif(at) : productOf(sidesOf(at))) || Number.NaN;

export const pixelsOfBytes = (bytes: Uint8Array): number => pixelsOf((place) => bytes[place]);

const INLINE = /^data:image\/(jpeg|jpg|png|webp|gif);base64,(?=[A-Za-z0-9+/]+={0,2}$)/;

export function pixelsOfDataUri(uri: string): number {
  const [start] = INLINE.exec(uri) ?? [];
  return start ? pixelsOf(bytesOfB64(uri, start.length)) : Number.NaN;
}

/** Its beginning if that is enough, else all of it, unless that is too long. */
async function readUntil(
  uri: string,
  isEnough: (bytes: Uint8Array) => boolean,
): Promise<Uint8Array> {
  const head = await files.readBytes(uri, 0, HEAD_BYTES);
  if (isEnough(head)) return head;
  const { size } = await files.info(uri);
  if (size <= head.length) return head;
  return size > MAX_FILE_BYTES ? new Uint8Array() : files.readBytes(uri);
}

export const pixelsOfFile = async (uri: string): Promise<number> =>
  pixelsOfBytes(
    await readUntil(uri, (head) => pixelsOfBytes(head) > 0 && !isGif((place) => head[place])),
  );

/** As it is shown. */
export async function sidesOfFile(uri: string): Promise<Sides | null> {
  const bytes = await readUntil(uri, (head) => pixelsOfBytes(head) > 0);
  return pixelsOfBytes(bytes) > 0 ? sidesOf((place) => bytes[place]) : null;
}
