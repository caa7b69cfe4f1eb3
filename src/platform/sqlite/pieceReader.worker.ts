/*
 * Reads one stored database file in a worker and transfers the result's buffer to the page, which
 * avoids a copy.
 */
import { readPieces } from "./pieces";

export interface PieceRequest {
  id: number;
  size: number;
}

self.onmessage = async ({ data: { id, size } }: MessageEvent<PieceRequest>) => {
  try {
    const file = await readPieces(id, size);
    self.postMessage(file, { transfer: [file.buffer] });
  } catch (error) {
    reportError(error); // the page hears of it
  }
};
