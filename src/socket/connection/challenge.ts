import type { Identity } from "@/crypto/identity";
import { vault } from "@/crypto/vault";
import { toB64, tryFromB64 } from "@/utils/encoding";
import { isRecord } from "@/utils/json";

const KEY_BYTES = 32;
const NONCE_BYTES = 24;
/**
 * A challenge holds a few random bytes. Every box that holds a secret is longer, so the relay can't
 * have one opened that it found elsewhere.
 */
const MAX_CHALLENGE_BYTES = 64;

/** Proves that the identity's key is ours. Fails for anything that isn't a challenge. */
export function answerChallenge(challenge: unknown, { secretKey }: Identity): { plain: string } {
  if (!isRecord(challenge)) throw new Error("bad challenge");
  const ephemeralKey = tryFromB64(challenge.ephemeralPubKey, KEY_BYTES);
  const nonce = tryFromB64(challenge.nonce, NONCE_BYTES);
  const ciphertext = tryFromB64(challenge.ciphertext);
  if (!ephemeralKey) throw new Error("bad ephemeral key");
  if (!nonce) throw new Error("bad nonce length");
  const plain = ciphertext && vault.boxOpen(secretKey, ciphertext, nonce, ephemeralKey);
  if (!plain || plain.length > MAX_CHALLENGE_BYTES) throw new Error("challenge decrypt failed");
  return { plain: toB64(plain) };
}
