import { toHex } from "@/utils/encoding";
import { WORDLIST_256 } from "@/wordlist256";
import { sha256 } from "./primitives";

const GROUPS = 8;

/** Eight groups of four hexadecimal digits that name a public key. */
export function fingerprintHex(key: Uint8Array): string[] {
  const digest = sha256(key);
  return Array.from({ length: GROUPS }, (_, i) => toHex(digest.subarray(2 * i, 2 * i + 2)));
}

/** The safety words of a public key, the same on every phone. */
export function fingerprintWords(key: Uint8Array): string[] {
  return Array.from(sha256(key).subarray(0, GROUPS), (byte) => WORDLIST_256[byte] ?? "");
}
