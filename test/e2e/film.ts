/*
 * Turns a text into a raw video file that shows its QR code, centred on a light ground.
 */
import { writeFileSync } from "node:fs";
import { encode } from "uqr";

const WIDTH = 640;
const HEIGHT = 480;
const LIGHT = 235;
const DARK = 16;

/** Writes a QR code as a film of one picture, in the only form that Chromium's fake camera takes. */
export function filmCode(text: string, file: string): void {
  const { data, size } = encode(text, { ecc: "H", border: 4 });
  // Each dot gets whole pixels: with a size of 45 a dot is 10 wide, the code 450, and the margins
  // are 95 and 15.
  const dot = Math.floor(HEIGHT / size);
  const left = (WIDTH - dot * size) >> 1;
  const top = (HEIGHT - dot * size) >> 1;
  const brightness = Buffer.alloc(WIDTH * HEIGHT, LIGHT);
  for (let y = 0; y < dot * size; y++) {
    for (let x = 0; x < dot * size; x++) {
      const isDark = data[Math.floor(y / dot)]?.[Math.floor(x / dot)];
      if (isDark) brightness[(top + y) * WIDTH + left + x] = DARK;
    }
  }
  // Two colour planes with a quarter of the pixels each; 128 means no colour.
  const grey = Buffer.alloc((WIDTH * HEIGHT) / 2, 128);
  const header = `YUV4MPEG2 W${WIDTH} H${HEIGHT} F10:1 Ip A1:1 C420jpeg\n`;
  const picture = [Buffer.from("FRAME\n"), brightness, grey];
  writeFileSync(file, Buffer.concat([Buffer.from(header), ...picture, ...picture]));
}
