import { fromB64 } from "@/utils/encoding";
import { nacl } from "./primitives";
import { type VaultKey, VaultKeyUnavailableError, vault } from "./vault";

/**
 * Opens a box that came from outside; null when it isn't of the named sender key. A locked vault is
 * an error, for the same box opens later.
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
