import { concatBytes, utf8 } from "@/utils/encoding";

/** What a phone's camera writes into a photo beside the picture. */

const ORIENTATION = 0x0112;
const PLACE = 0x8825;
const SHORT = 3;
const LONG = 4;
const FRACTION = 5;
/** To be turned right by 90 degrees. */
const HELD_UPRIGHT = 6;

const numbers = (size: 2 | 4, values: readonly number[]): Uint8Array =>
  Uint8Array.from(
    values.flatMap((value) => Array.from({ length: size }, (_, i) => (value >> (8 * i)) & 255)),
  );

const entry = (tag: number, type: number, count: number, value: number): Uint8Array =>
  concatBytes(numbers(2, [tag, type]), numbers(4, [count, value]));

/** Degrees, minutes and seconds. */
const LATITUDE = numbers(4, [45, 1, 27, 1, 5116, 100]);

export const NOTES = concatBytes(
  utf8("Exif\0\0II*\0"),
  numbers(4, [8]),
  numbers(2, [2]),
  entry(ORIENTATION, SHORT, 1, HELD_UPRIGHT),
  entry(PLACE, LONG, 1, 38),
  numbers(4, [0]),
  numbers(2, [1]),
  entry(2, FRACTION, 3, 56),
  numbers(4, [0]),
  LATITUDE,
);

/** Where it was taken, and how the phone was held. */
export function asPhoto(jpeg: Uint8Array): Uint8Array {
  const length = NOTES.length + 2;
  const head = Uint8Array.of(0xff, 0xe1, length >> 8, length & 255);
  return concatBytes(jpeg.subarray(0, 2), head, NOTES, jpeg.subarray(2));
}

export const tellsPlace = (file: Uint8Array): boolean =>
  file.some((_, at) => LATITUDE.every((byte, i) => file[at + i] === byte));
