import { nacl, verifyDetached } from "../primitives";

const SIGNATURE_BYTES = 64;

export const signWith = (message: Uint8Array, secretKey: Uint8Array): Uint8Array =>
  nacl.sign.detached(message, secretKey);

/** What was received may be anything, whatever its type says: the answer is false then. */
export function isSigned(
  makeMessage: () => Uint8Array,
  signature: Uint8Array,
  publicKey: Uint8Array,
): boolean {
  if (signature.length !== SIGNATURE_BYTES) return false;
  try {
    return verifyDetached(makeMessage(), signature, publicKey);
  } catch {
    return false;
  }
}
