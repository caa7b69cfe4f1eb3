import { files } from "../files";
import { takeTurns } from "../time/takeTurns";

const BLOCK_BYTES = 2 << 20;
/** Pictures and sound lie some way apart. */
const KEPT_BLOCKS = 6;

/** Reads a file as if in small parts: each call of the phone's files takes its time. */
export function readInBlocks(uri: string): (start: number, end: number) => Promise<Uint8Array> {
  const kept = new Map<number, Promise<Uint8Array>>();

  function block(index: number): Promise<Uint8Array> {
    const bytes = kept.get(index) ?? files.readBytes(uri, index * BLOCK_BYTES, BLOCK_BYTES);
    kept.delete(index);
    kept.set(index, bytes); // the last one used is the last to go
    for (const [oldest] of kept) if (kept.size > KEPT_BLOCKS) kept.delete(oldest);
    return bytes;
  }

  const letOthersGoOn = takeTurns(); // many reads in a row need no file
  return async (start, end) => {
    await letOthersGoOn();
    const bytes = new Uint8Array(end - start);
    for (let at = start; at < end; ) {
      const index = Math.floor(at / BLOCK_BYTES);
      const from = at - index * BLOCK_BYTES;
      const part = (await block(index)).subarray(from, from + end - at);
      if (part.length === 0) throw new Error("the file has changed while it was read");
      if (part.length === end - start) return part;
      bytes.set(part, at - start);
      at += part.length;
    }
    return bytes;
  };
}
