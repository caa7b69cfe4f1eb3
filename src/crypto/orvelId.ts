import { fromB64 } from "@/utils/encoding";

const ALPHABET = "0123456789ABCDEFGHJKMNPQRSTVWXYZ";
const ID_DIGITS = 11;
/** 11 digits of 5 bits stand for the key's first 55 bits. */
const KEY_BYTES = 7;

/** The name of the user who holds this X25519 public key, such as 04H-MASW-9NF6. */
export function deriveOrvelId(publicKey: Uint8Array): string {
  if (publicKey.length < KEY_BYTES) throw new Error("public key too short");
  let bits = 0;
  let held = 0;
  let digits = "";
  for (const byte of publicKey.subarray(0, KEY_BYTES)) {
    held = ((held << 8) | byte) & 0xfff;
    bits += 8;
    while (bits >= 5 && digits.length < ID_DIGITS) {
      bits -= 5;
      digits += ALPHABET.charAt((held >> bits) & 31);
    }
  }
  return `${digits.slice(0, 3)}-${digits.slice(3, 7)}-${digits.slice(7)}`;
}

export const normalizeOrvelId = (text: string): string => text.trim().toUpperCase();

export function keyMatchesOrvelId(publicKeyB64: string, orvelId: string): boolean {
  try {
    return deriveOrvelId(fromB64(publicKeyB64)) === normalizeOrvelId(orvelId);
  } catch {
    return false;
  }
}
