import { poly1305 } from "@noble/ciphers/_poly1305.js";
import { xsalsa20 } from "@noble/ciphers/salsa.js";
import { AT_ONCE_MAX_BYTES } from "@/platform/cipherLimits";
import { files } from "@/platform/files";
import { pause } from "@/platform/time/pause";
import { takeTurns } from "@/platform/time/takeTurns";
import { nacl } from "../primitives";

/**
 * Files as one secretbox each: its tag, then the ciphertext. Small ones go through the crypto
 * component in one call. Large ones are worked through in steps, with the interface in between; the
 * result is the same.
 */

interface FileKey {
  key: Uint8Array;
  nonce: Uint8Array;
}

const TAG_BYTES = nacl.secretbox.overheadLength;
export const MAX_FILE_BYTES = 50 * (1 << 20);
export const MAX_SEALED_BYTES = MAX_FILE_BYTES + TAG_BYTES;
/** The start of the key stream makes the key of the tag; the file begins after it. */
const HEAD_BYTES = 32;
const BLOCK_BYTES = 64;
/** Read or written at once. */
const PIECE_BYTES = 4 << 20;
/** Encrypted before the clock is asked again. */
const STEP_BYTES = 32 << 10;

async function inSteps(length: number, work: (from: number, to: number) => void): Promise<void> {
  const letOthersGoOn = takeTurns();
  for (let at = 0; at < length; at += STEP_BYTES) {
    work(at, Math.min(length, at + STEP_BYTES));
    await letOthersGoOn();
  }
}

const tagger = ({ key, nonce }: FileKey) =>
  poly1305.create(xsalsa20(key, nonce, new Uint8Array(HEAD_BYTES)));

/** Both ways. `at` is the place of the bytes in the key stream, a whole number of blocks. */
const crypt = ({ key, nonce }: FileKey, bytes: Uint8Array, at: number): Uint8Array =>
  xsalsa20(key, nonce, bytes, bytes, at / BLOCK_BYTES);

async function readExactly(uri: string, offset: number, length: number): Promise<Uint8Array> {
  const bytes = await files.readBytes(uri, offset, length);
  if (bytes.length !== length) throw new Error("the file has changed while it was read");
  return bytes;
}

/** In pieces as well: on the way into a script, what is read at once is held several times. */
async function readInto(bytes: Uint8Array, uri: string): Promise<Uint8Array> {
  for (let at = 0; at < bytes.length; at += PIECE_BYTES) {
    if (at > 0) await pause();
    const length = Math.min(PIECE_BYTES, bytes.length - at);
    bytes.set(await readExactly(uri, at, length), at);
  }
  return bytes;
}

export async function writeInPieces(uri: string, bytes: Uint8Array): Promise<void> {
  await files.writeBytes(uri, bytes.subarray(0, PIECE_BYTES));
  for (let at = PIECE_BYTES; at < bytes.length; at += PIECE_BYTES) {
    await files.appendBytes(uri, bytes.subarray(at, at + PIECE_BYTES));
  }
}

/** The tag comes first and is known last, so the file is held in memory, once. */
async function sealInSteps(
  size: number,
  fill: (content: Uint8Array) => unknown,
  fileKey: FileKey,
): Promise<Uint8Array> {
  const stream = new Uint8Array(HEAD_BYTES + size);
  await fill(stream.subarray(HEAD_BYTES));
  const tag = tagger(fileKey);
  await inSteps(stream.length, (start, end) => {
    const encrypted = crypt(fileKey, stream.subarray(start, end), start);
    tag.update(start === 0 ? encrypted.subarray(HEAD_BYTES) : encrypted);
  });
  const sealed = stream.subarray(HEAD_BYTES - TAG_BYTES);
  sealed.set(tag.digest());
  return sealed;
}

/** The same for what is in memory. */
export const sealBytes = async (bytes: Uint8Array, fileKey: FileKey): Promise<Uint8Array> =>
  bytes.length > AT_ONCE_MAX_BYTES
    ? sealInSteps(bytes.length, (content) => content.set(bytes), fileKey)
    : nacl.secretbox(bytes, fileKey.nonce, fileKey.key);

/** Null when the key doesn't open it. */
export async function openBytes(sealed: Uint8Array, fileKey: FileKey): Promise<Uint8Array | null> {
  if (sealed.length < TAG_BYTES) return null;
  if (sealed.length <= AT_ONCE_MAX_BYTES) {
    return nacl.secretbox.open(sealed, fileKey.nonce, fileKey.key);
  }
  const stream = new Uint8Array(HEAD_BYTES - TAG_BYTES + sealed.length);
  stream.set(sealed.subarray(TAG_BYTES), HEAD_BYTES);
  const tag = tagger(fileKey);
  await inSteps(stream.length, (start, end) => {
    const step = stream.subarray(start, end);
    tag.update(start === 0 ? step.subarray(HEAD_BYTES) : step);
    crypt(fileKey, step, start);
  });
  const isWhole = nacl.verify(tag.digest(), sealed.subarray(0, TAG_BYTES));
  return isWhole ? stream.subarray(HEAD_BYTES) : null;
}

export async function sealFile(from: string, to: string, fileKey: FileKey): Promise<void> {
  const { exists, size } = await files.info(from);
  if (!exists) throw new Error("file_not_found");
  const sealed =
    size > AT_ONCE_MAX_BYTES
      ? await sealInSteps(size, (content) => readInto(content, from), fileKey)
      : nacl.secretbox(await readInto(new Uint8Array(size), from), fileKey.nonce, fileKey.key);
  await writeInPieces(to, sealed);
}

/** What it writes counts only when the tag is right. */
async function openInSteps(
  from: string,
  size: number,
  to: string,
  fileKey: FileKey,
): Promise<boolean> {
  const tag = tagger(fileKey);
  // The stored tag lies in the part of the key stream that encrypts nothing.
  const streamLength = HEAD_BYTES - TAG_BYTES + size;
  for (let at = 0; at < streamLength; at += PIECE_BYTES) {
    const piece = new Uint8Array(Math.min(PIECE_BYTES, streamLength - at));
    const unused = at === 0 ? HEAD_BYTES : 0;
    const offset = at + unused - (HEAD_BYTES - TAG_BYTES);
    piece.set(await readExactly(from, offset, piece.length - unused), unused);
    await inSteps(piece.length, (start, end) => {
      const step = piece.subarray(start, end);
      tag.update(start === 0 ? step.subarray(unused) : step);
      crypt(fileKey, step, at + start);
    });
    if (at === 0) await files.writeBytes(to, piece.subarray(unused));
    else await files.appendBytes(to, piece);
  }
  return nacl.verify(tag.digest(), await readExactly(from, 0, TAG_BYTES));
}

/** False when the key doesn't open it; `to` is then of no use. */
export async function openFile(from: string, to: string, fileKey: FileKey): Promise<boolean> {
  const { size } = await files.info(from);
  if (size > AT_ONCE_MAX_BYTES) return openInSteps(from, size, to, fileKey);
  const sealed = await readInto(new Uint8Array(size), from);
  const opened = nacl.secretbox.open(sealed, fileKey.nonce, fileKey.key);
  if (opened) await writeInPieces(to, opened);
  return opened !== null;
}
