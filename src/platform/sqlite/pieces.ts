import { read } from "../storage/browserStore";

/** How the browser's storage holds a database file. */

export const PIECE_BYTES = 16_384;
/** The browser hands over small answers several times faster than large ones. */
const PIECES_A_READ = 16;

export const allPiecesOf = (id: number, from = 0): IDBKeyRange =>
  IDBKeyRange.bound([id, from], [id, Infinity]);

/** SQLite may leave out pages that it doesn't use. */
async function readSome(id: number, first: number, last: number): Promise<[number, Uint8Array][]> {
  const range = IDBKeyRange.bound([id, first], [id, last]);
  const pieces = await read<Uint8Array[]>("pages", (store) => store.getAll(range));
  if (pieces.length === last - first + 1) return pieces.map((piece, i) => [first + i, piece]);
  const keys = await read("pages", (store) => store.getAllKeys(range));
  return pieces.map((piece, i) => [(keys[i] as [number, number])[1], piece]);
}

export async function readPieces(id: number, size: number): Promise<Uint8Array> {
  const data = new Uint8Array(Math.max(size, PIECE_BYTES));
  const count = Math.ceil(size / PIECE_BYTES);
  const reads = Array.from({ length: Math.ceil(count / PIECES_A_READ) }, async (_, i) => {
    const first = i * PIECES_A_READ;
    const last = Math.min(first + PIECES_A_READ, count) - 1;
    for (const [place, piece] of await readSome(id, first, last)) {
      const at = place * PIECE_BYTES;
      data.set(piece.subarray(0, Math.max(0, data.length - at)), at);
    }
  });
  await Promise.all(reads);
  return data;
}
