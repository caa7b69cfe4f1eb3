import { fromB64 } from "@/utils/encoding";
import { isRecord, parseJson } from "@/utils/json";
import { nacl } from "./primitives";
import { type VaultKey, VaultKeyUnavailableError, vault } from "./vault";

/** Reading what came from outside: bad input gives null and is never an error. */

export function parseRecord(json: string): Record<string, unknown> | null {
  const value = parseJson(json);
  return isRecord(value) ? value : null;
}

/**
 * Opens a box of the named sender key. A locked vault is an error, for the same box opens later.
 */
export function openForeignBox(
  secretKey: VaultKey,
  ciphertextB64: string,
  nonceB64: string,
  senderKey: string | Uint8Array,
): Uint8Array | null {
  try {
    const ciphertext = fromB64(ciphertextB64);
    const nonce = fromB64(nonceB64);
    const publicKey = typeof senderKey === "string" ? fromB64(senderKey) : senderKey;
    if (nonce.length !== nacl.box.nonceLength) return null;
    if (publicKey.length !== nacl.box.publicKeyLength) return null;
    return vault.boxOpen(secretKey, ciphertext, nonce, publicKey);
  } catch (error) {
    if (error instanceof VaultKeyUnavailableError) throw error;
    return null;
  }
}
