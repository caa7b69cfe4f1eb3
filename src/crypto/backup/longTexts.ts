/*
 * Turns large values into bytes or base64 and back, piece by piece, with an awaited turn after
 * each piece. The results are joined at the end and equal those of a single conversion, which
 * depends on where the pieces are cut.
 */
import { takeTurns } from "@/platform/time/takeTurns";
import { concatBytes, fromB64, toB64, utf8 } from "@/utils/encoding";

/** A backup has tens of megabytes. Each step here is short, so that the screen goes on drawing. */

const ENTRIES_A_STEP = 200;
/** A multiple of 12: whole groups of base64, as bytes and as characters. */
const PIECE_LENGTH = 12 * 2 ** 14;

/**
 * Where each piece starts: 500,001 gives 0, 196,608 and 393,216, and 0 gives none.
 */
const piecesOf = (length: number): number[] =>
  Array.from({ length: Math.ceil(length / PIECE_LENGTH) }, (_, piece) => piece * PIECE_LENGTH);

/** The same as the UTF-8 bytes of `JSON.stringify`. */
export async function jsonBytes(value: object): Promise<Uint8Array> {
  const takeTurn = takeTurns();
  const pieces: Uint8Array[] = [];
  let separator = "{";
  for (const [key, entry] of Object.entries(value)) {
    // Left out as `JSON.stringify` does, and before the separator is touched, so no stray comma
    // appears.
    if (entry === undefined) continue;
    pieces.push(utf8(`${separator}${JSON.stringify(key)}:`));
    separator = ",";
    // Only arrays directly under `value` are split; any other entry is written in one go.
    if (!Array.isArray(entry) || entry.length === 0) {
      pieces.push(utf8(JSON.stringify(entry)));
      continue;
    }
    for (let at = 0; at < entry.length; at += ENTRIES_A_STEP) {
      const step = JSON.stringify(entry.slice(at, at + ENTRIES_A_STEP));
      // The step's own brackets are cut off: `[1,2]` becomes `1,2`, after "[" in the first step
      // and "," in later ones.
      pieces.push(utf8((at === 0 ? "[" : ",") + step.slice(1, -1)));
      await takeTurn();
    }
    pieces.push(utf8("]"));
  }
  // A separator that is still "{" means that no entry was written.
  pieces.push(utf8(separator === "{" ? "{}" : "}"));
  return concatBytes(...pieces);
}

export async function longToB64(bytes: Uint8Array): Promise<string> {
  const takeTurn = takeTurns();
  const pieces: string[] = [];
  for (const at of piecesOf(bytes.length)) {
    // Bytes in multiples of 3 leave no padding in the middle of the text.
    pieces.push(toB64(bytes.subarray(at, at + PIECE_LENGTH)));
    await takeTurn();
  }
  return pieces.join("");
}

export async function longFromB64(text: string): Promise<Uint8Array> {
  const takeTurn = takeTurns();
  const pieces: Uint8Array[] = [];
  for (const at of piecesOf(text.length)) {
    // Multiples of 4 characters decode on their own.
    pieces.push(fromB64(text.slice(at, at + PIECE_LENGTH)));
    await takeTurn();
  }
  return concatBytes(...pieces);
}

export async function longAscii(text: string): Promise<Uint8Array> {
  const takeTurn = takeTurns();
  const bytes = new Uint8Array(text.length);
  for (const at of piecesOf(text.length)) {
    // Right for ASCII only, where a character's place is also its byte's.
    bytes.set(utf8(text.slice(at, at + PIECE_LENGTH)), at);
    await takeTurn();
  }
  return bytes;
}
