/**
 * Converts bytes to and from UTF-8, base64 and hex, and offers small helpers for joining and
 * comparing them. The base64 tables are filled once, when the module loads, and shared by the
 * functions below. Strict decoders throw on malformed text; `tryFromB64` wraps one for values of
 * unknown origin and gives null instead.
 */
const encoder = new TextEncoder();
const decoder = new TextDecoder();

const B64 = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
/**
 * -1 marks a character outside the alphabet. Codes from 128 up lie beyond the table, read as
 * undefined and become -1 where it is used.
 */
const B64_VALUE = new Int8Array(128).fill(-1);
const B64_CODE = encoder.encode(B64);
const PADDING = "=".charCodeAt(0);
for (let i = 0; i < B64.length; i++) B64_VALUE[B64.charCodeAt(i)] = i;

export const utf8 = (text: string): Uint8Array => encoder.encode(text);
/** Invalid sequences become the replacement character. */
export const fromUtf8 = (bytes: Uint8Array): string => decoder.decode(bytes);

export function toB64(bytes: Uint8Array): string {
  // Starts as nothing but "=", so places without a byte behind them are simply left: one byte
  // fills two digits and keeps "==".
  const out = new Uint8Array(Math.ceil(bytes.length / 3) * 4).fill(PADDING);
  for (let i = 0, at = 0; i < bytes.length; i += 3, at += 4) {
    const group = ((bytes[i] ?? 0) << 16) | ((bytes[i + 1] ?? 0) << 8) | (bytes[i + 2] ?? 0);
    out[at] = B64_CODE[group >> 18] ?? 0;
    out[at + 1] = B64_CODE[(group >> 12) & 63] ?? 0;
    if (i + 1 < bytes.length) out[at + 2] = B64_CODE[(group >> 6) & 63] ?? 0;
    if (i + 2 < bytes.length) out[at + 3] = B64_CODE[group & 63] ?? 0;
  }
  return decoder.decode(out);
}

/** Standard base64, padded; anything else is an error. */
export function fromB64(text: string): Uint8Array {
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  if (text.length % 4) throw new Error("invalid base64");
  const out = new Uint8Array((text.length / 4) * 3 - padding);
  // Only the padding at the very end is skipped. A "=" further in has no value in the table and
  // throws.
  const end = text.length - padding;
  let bits = 0;
  let held = 0;
  let at = 0;
  for (let i = 0; i < end; i++) {
    const value = B64_VALUE[text.charCodeAt(i)] ?? -1;
    if (value < 0) throw new Error("invalid base64");
    held = ((held << 6) | value) & 0xffffff;
    bits += 6;
    if (bits >= 8) {
      bits -= 8;
      // Bits left at the end are dropped: "AA==" and "AB==" both give a single zero byte.
      out[at++] = (held >> bits) & 0xff;
    }
  }
  return out;
}

/** Single bytes of a long base64 text that begins at `start`; undefined where there is none. */
export const bytesOfB64 =
  (text: string, start: number) =>
  (place: number): number | undefined => {
    // Byte 4 begins in digit 5, as 16 / 3 rounds down to 5; digits 5 and 6 hold 12 bits, and a
    // shift by 2 leaves its 8. This holds only if `start` is where a group of four begins.
    const at = start + Math.floor((place * 4) / 3);
    const high = B64_VALUE[text.charCodeAt(at)] ?? -1;
    const low = B64_VALUE[text.charCodeAt(at + 1)] ?? -1;
    if (high < 0 || low < 0) return undefined;
    return (((high << 6) | low) >> (4 - 2 * (place % 3))) & 0xff;
  };

/** Null for a value that isn't base64, or not of so many bytes. */
export function tryFromB64(value: unknown, length?: number): Uint8Array | null {
  if (typeof value !== "string") return null;
  try {
    const bytes = fromB64(value);
    return length === undefined || bytes.length === length ? bytes : null;
  } catch {
    return null;
  }
}

/**
 * `fromB64` doesn't read this form back in general: it refuses "-" and "_" and needs the padding.
 */
export const toB64Url = (bytes: Uint8Array): string =>
  toB64(bytes).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");

export const toHex = (bytes: Uint8Array): string =>
  Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");

export function fromHex(text: string): Uint8Array {
  // Checked beforehand, since `parseInt` would read "1g" as 1. Empty text passes and gives no
  // bytes.
  if (!/^([0-9a-f]{2})*$/i.test(text)) throw new Error("invalid hex");
  return Uint8Array.from({ length: text.length / 2 }, (_, i) =>
    Number.parseInt(text.slice(i * 2, i * 2 + 2), 16),
  );
}

export function concatBytes(...parts: readonly Uint8Array[]): Uint8Array {
  const out = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0));
  let at = 0;
  for (const part of parts) {
    out.set(part, at);
    at += part.length;
  }
  return out;
}

/** Not for secrets: it stops at the first difference. */
export const equalBytes = (a: Uint8Array, b: Uint8Array): boolean =>
  a.length === b.length && a.every((byte, i) => byte === b[i]);
