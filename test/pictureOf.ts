import { fromHex, toB64 } from "@/utils/encoding";

const PNG_TO_ITS_SIZE = "89504e470d0a1a0a0000000d49484452";

/** The beginning of a PNG file that says so many pixels, as inline data. */
export function pictureOf(width: number, height: number): string {
  const size = [width, height].map((side) => side.toString(16).padStart(8, "0"));
  return `data:image/png;base64,${toB64(fromHex(`${PNG_TO_ITS_SIZE}${size.join("")}0802`))}`;
}
