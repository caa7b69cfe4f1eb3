import { concatBytes, fromB64, utf8 } from "@/utils/encoding";
import { sha256 } from "../primitives";

/** What public channels sign and hash is a plain row of these, begun by a label of its own. */

export const CHANNEL_ID_BYTES = 16;

export const idBytes = (channelId: string): Uint8Array => {
  const bytes = fromB64(channelId);
  if (bytes.length !== CHANNEL_ID_BYTES) throw new Error("channel id must be 16 bytes");
  return bytes;
};

/** Two's complement, big-endian. */
export function i64(value: number): Uint8Array {
  if (!Number.isFinite(value)) throw new TypeError("not a number");
  const whole = Math.floor(value);
  const view = new DataView(new ArrayBuffer(8));
  view.setUint32(0, Math.floor(whole / 2 ** 32));
  view.setUint32(4, whole); // its low 32 bits
  return new Uint8Array(view.buffer);
}

/** A negative value counts as 0. */
export const u64 = (value: number): Uint8Array => i64(Math.max(0, value));
export const u8 = (value: number): Uint8Array => Uint8Array.of(value);
export const flag = (value: boolean): Uint8Array => u8(value ? 1 : 0);
export const hashOf = (text: string): Uint8Array => sha256(utf8(text));

export const labelled = (label: string, ...items: readonly Uint8Array[]): Uint8Array =>
  concatBytes(utf8(`corvane/${label}`), ...items);
