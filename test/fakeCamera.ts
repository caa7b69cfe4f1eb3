import { encode } from "uqr";

/** A camera whose picture the test draws. It replaces the browser's own. */

const WIDTH = 640;
const HEIGHT = 480;
const PICTURE_INTERVAL_MS = 50; // it is sent only when it has been drawn

const canvas = Object.assign(document.createElement("canvas"), { width: WIDTH, height: HEIGHT });
let held: string | null = null;

function draw(): void {
  const context = canvas.getContext("2d");
  if (!context) return;
  context.fillStyle = "white";
  context.fillRect(0, 0, WIDTH, HEIGHT);
  if (!held) return;
  const { data, size } = encode(held, { border: 4 });
  const dot = Math.floor(HEIGHT / size);
  context.fillStyle = "black";
  for (const [y, row] of data.entries()) {
    for (const [x, isDark] of row.entries()) {
      if (isDark) context.fillRect(x * dot, y * dot, dot, dot);
    }
  }
}

/** Holds a QR code before the camera, in place of the one before. */
export function holdCode(text: string | null): void {
  held = text;
}

/** How many views show the camera's picture. */
export const openCameras = (): number =>
  streams.filter((stream) => stream.getTracks().some((track) => track.readyState === "live"))
    .length;

const streams: MediaStream[] = [];

setInterval(draw, PICTURE_INTERVAL_MS);
Object.assign(navigator.mediaDevices, {
  enumerateDevices: async () => [{ kind: "videoinput" }],
  getUserMedia: async () => {
    const stream = canvas.captureStream();
    streams.push(stream);
    return stream;
  },
});
