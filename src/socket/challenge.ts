import type { Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { fromB64, toB64 } from "@/utils/encoding";
import { isRecord } from "@/utils/json";

const KEY_BYTES = 32;
const NONCE_BYTES = 24;
/**
 * A challenge holds a few random bytes. Every box that holds a secret is longer, so the relay can't
 * have one opened that it found elsewhere.
 */
const MAX_CHALLENGE_BYTES = 64;

const bytesOf = (value: unknown): Uint8Array => fromB64(typeof value === "string" ? value : "");

/** Proves that the identity's key is ours. Fails for anything that isn't a challenge. */
export function answerChallenge(challenge: unknown, { secretKey }: Identity): { plain: string } {
  if (!isRecord(challenge)) throw new Error("bad challenge");
  const ephemeralKey = bytesOf(challenge.ephemeralPubKey);
  const nonce = bytesOf(challenge.nonce);
  if (ephemeralKey.length !== KEY_BYTES) throw new Error("bad ephemeral key");
  if (nonce.length !== NONCE_BYTES) throw new Error("bad nonce length");
  const plain = vault.boxOpen(secretKey, bytesOf(challenge.ciphertext), nonce, ephemeralKey);
  if (!plain || plain.length > MAX_CHALLENGE_BYTES) throw new Error("challenge decrypt failed");
  return { plain: toB64(plain) };
}
