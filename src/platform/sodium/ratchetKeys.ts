/*
 * Derives the keys that the ratchet steps work with. A Diffie-Hellman secret and, in hybrid
 * sessions, an ML-KEM secret are mixed into the root key, which also yields a chain key; from
 * that, HMAC gives message keys. Nothing is stored here: callers own the returned arrays and wipe
 * them, while the mixed secrets and the ML-KEM seeds are wiped on the way.
 */
import { hkdf } from "@noble/hashes/hkdf.js";
import { sha256 } from "@noble/hashes/sha2.js";
import sodium from "libsodium-wrappers-sumo";
import { MLKEM_PUB, type RatchetKeyPair } from "@/crypto/ratchetCodec";
import { concatBytes, utf8 } from "@/utils/encoding";
import { randomBytes } from "./random";
import { RatchetRefusal } from "./ratchetRefusal";
import { ORVEL_ERATCHET_LOW_ORDER, ORVEL_ERATCHET_PQ } from "./types";

const ROOT_INFO = utf8("CorvaneRatchet");
/**
 * Two different inputs under the same chain key: 1 gives the message key, 2 the next chain key, so
 * neither result reveals the other.
 */
const MESSAGE_KEY_INPUT = Uint8Array.of(1);
const CHAIN_KEY_INPUT = Uint8Array.of(2);
const NO_SECRET = new Uint8Array(0);

const KEY_LEN = 32;
const MLKEM_SEED_LEN = 64;
const MLKEM_PUB_IN_SEC = 1152;

/** Leaves no copy behind. */
export function moveSecret(target: Uint8Array, secret: Uint8Array): void {
  target.set(secret);
  secret.fill(0);
}

export const messageKeyOf = (chainKey: Uint8Array): Uint8Array =>
  sodium.crypto_auth_hmacsha256(MESSAGE_KEY_INPUT, chainKey);

export const nextChainKey = (chainKey: Uint8Array): Uint8Array =>
  sodium.crypto_auth_hmacsha256(CHAIN_KEY_INPUT, chainKey);

/** Mixes the secrets of one ratchet step into the root key. Both secrets are wiped. */
export function nextRootKey(
  rootKey: Uint8Array,
  dhSecret: Uint8Array,
  pqSecret: Uint8Array = NO_SECRET,
): { rootKey: Uint8Array; chainKey: Uint8Array } {
  const input = concatBytes(dhSecret, pqSecret);
  // The old root key is the salt, the joined secrets are the key material. Of the 64 bytes, 0 to
  // 31 become the new root key and 32 to 63 the chain key.
  const output = hkdf(sha256, input, rootKey, ROOT_INFO, 2 * KEY_LEN);
  // slice copies, so wiping the output below leaves the returned keys whole; with subarray they
  // would turn to zeros.
  const keys = { rootKey: output.slice(0, KEY_LEN), chainKey: output.slice(KEY_LEN) };
  for (const secret of [dhSecret, pqSecret, input, output]) secret.fill(0);
  return keys;
}

/**
 * The pair holds the given array itself, so wiping that array wipes the pair's secret.
 */
export const dhPairOf = (secretKey: Uint8Array): RatchetKeyPair => ({
  publicKey: sodium.crypto_scalarmult_base(secretKey),
  secretKey,
});
export const newDhPair = (): RatchetKeyPair => dhPairOf(randomBytes(KEY_LEN));

/** An ML-KEM secret key contains its public key. */
export const pqPairOf = (secretKey: Uint8Array): RatchetKeyPair => ({
  publicKey: secretKey.subarray(MLKEM_PUB_IN_SEC, MLKEM_PUB_IN_SEC + MLKEM_PUB),
  secretKey,
});

export function newPqPair(): RatchetKeyPair {
  const seed = randomBytes(MLKEM_SEED_LEN);
  const { publicKey, privateKey } = sodium.crypto_kem_mlkem768_seed_keypair(seed);
  seed.fill(0);
  return { publicKey, secretKey: privateKey };
}

export function diffieHellman(secretKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
  try {
    return sodium.crypto_scalarmult(secretKey, publicKey);
  } catch {
    throw new RatchetRefusal(ORVEL_ERATCHET_LOW_ORDER);
  }
}

export function encapsulate(publicKey: Uint8Array): {
  ciphertext: Uint8Array;
  sharedSecret: Uint8Array;
} {
  const seed = randomBytes(KEY_LEN);
  try {
    return sodium.crypto_kem_mlkem768_enc_deterministic(publicKey, seed);
  } catch {
    throw new RatchetRefusal(ORVEL_ERATCHET_PQ);
  } finally {
    // Runs after success and failure alike: the seed and the public key are enough to compute the
    // shared secret again.
    seed.fill(0);
  }
}

export function decapsulate(ciphertext: Uint8Array, secretKey: Uint8Array): Uint8Array {
  try {
    return sodium.crypto_kem_mlkem768_dec(ciphertext, secretKey);
  } catch {
    throw new RatchetRefusal(ORVEL_ERATCHET_PQ);
  }
}
