/*
 * Collects the chunks of a stream until they make up a piece, then writes that piece to the file,
 * the first with `writeBytes` and later ones with `appendBytes`. Closing the stream writes the
 * rest. Since pieces are only put behind each other, a chunk that doesn't start where the last one
 * ended is an error.
 */
import type { StreamTargetChunk } from "mediabunny";
import { concatBytes } from "@/utils/encoding";
import { files } from "../files";
import { takeTurns } from "../time/takeTurns";

const PIECE_BYTES = 4 << 20;

interface PiecewiseFile {
  stream: WritableStream<StreamTargetChunk>;
  /** Removes what was written. Whatever still comes is dropped. */
  discard(): Promise<void>;
}

/** Takes a file from its beginning to its end, and never holds all of it. */
export function writeInPieces(uri: string): PiecewiseFile {
  const letOthersGoOn = takeTurns();
  let piece: Uint8Array[] = [];
  let size = 0;
  let written = 0;
  let isDiscarded = false;
  let writing = Promise.resolve();

  async function writePiece(): Promise<void> {
    const bytes = concatBytes(...piece);
    piece = [];
    size = 0;
    if (isDiscarded) return;
    writing = (written === 0 ? files.writeBytes : files.appendBytes)(uri, bytes);
    await writing;
    written += bytes.length;
  }

  const stream = new WritableStream<StreamTargetChunk>({
    async write({ data, position }) {
      if (position !== written + size) throw new Error("the file isn't written in order");
      piece.push(data);
      size += data.length;
      if (size >= PIECE_BYTES) await writePiece();
      await letOthersGoOn();
    },
    close: writePiece,
  });
  return {
    stream,
    async discard() {
      isDiscarded = true;
      // An append still under way could bring the file back after its removal, so it is waited
      // for, even if it fails.
      await writing.catch(() => {});
      await files.remove(uri);
    },
  };
}
