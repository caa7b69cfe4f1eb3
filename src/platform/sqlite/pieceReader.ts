import type { PieceRequest } from "./pieceReader.worker";

/** As `readPieces`. A large file would hold up the page for most of a second. */
export async function readInWorker(id: number, size: number): Promise<Uint8Array> {
  const worker = new Worker(new URL("./pieceReader.worker.ts", import.meta.url), {
    type: "module",
  });
  try {
    return await new Promise((resolve, reject) => {
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(`the database can't be read: ${message}`));
      const request: PieceRequest = { id, size };
      worker.postMessage(request);
    });
  } finally {
    worker.terminate();
  }
}
