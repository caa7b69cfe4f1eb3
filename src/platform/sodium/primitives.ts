/*
 * Does the basic cryptography in JavaScript and WebAssembly, with libsodium, the noble hashes and
 * WebCrypto. Most operations are synchronous: they fill buffers that the caller has sized and
 * answer a code, while `fill` and `fillAll` check the lengths, turn exceptions into codes and wipe
 * the intermediate results. Password hashing and the proof of work take long, so they answer with
 * promises and run under `guarded`.
 */
import { hkdf } from "@noble/hashes/hkdf.js";
import { hmac } from "@noble/hashes/hmac.js";
import { sha256 } from "@noble/hashes/sha2.js";
import sodium from "libsodium-wrappers-sumo";
import { guarded } from "../faults";
import { proveWork, run } from "../heavy/run";
import { fill, fillAll } from "./codes";
import { randomBytes } from "./random";
import { newDhPair } from "./ratchetKeys";
import { ORVEL_EFAIL, ORVEL_EVERIFY, ORVEL_OK, type SodiumPrimitives } from "./types";

const MLKEM_ENC_SEED_LEN = 32;

/**
 * `fillAll` matches results to buffers by position, so the public key has to come first, as in the
 * callers' `[publicOut, secretOut]`.
 */
const halves = (pair: { publicKey: Uint8Array; privateKey: Uint8Array }) => [
  pair.publicKey,
  pair.privateKey,
];

/** Hands a secret on as the plain list that the module's asynchronous operations deliver. */
function toList(bytes: Uint8Array): number[] {
  const list = Array.from(bytes);
  bytes.fill(0);
  return list;
}

async function pbkdf2(
  password: Uint8Array,
  salt: Uint8Array,
  iterations: number,
  length: number,
): Promise<Uint8Array> {
  const algorithm = { name: "PBKDF2", hash: "SHA-256", salt: salt.slice(), iterations };
  // The caller's password stays as it is; this copy is wiped as soon as the key is imported.
  const copy = password.slice();
  const key = await crypto.subtle.importKey("raw", copy, "PBKDF2", false, ["deriveBits"]);
  copy.fill(0);
  // WebCrypto counts in bits: a length of 32 bytes asks for 256.
  return new Uint8Array(await crypto.subtle.deriveBits(algorithm, key, length * 8));
}

export const primitives: SodiumPrimitives = {
  /** `bootPlatform` has loaded the library; without it every call fails. */
  init: () => (typeof sodium.crypto_box_keypair === "function" ? ORVEL_OK : ORVEL_EFAIL),
  randombytes: (out) => fill(out, () => randomBytes(out.length)),
  memcmp(a, b) {
    // Two empty values don't count as equal, so a missing one can't pass for a match. Lengths are
    // compared first because libsodium throws when they differ.
    if (a.length === 0 || a.length !== b.length) return ORVEL_EVERIFY;
    return sodium.memcmp(a, b) ? ORVEL_OK : ORVEL_EVERIFY;
  },

  // `out` has to be 16 bytes longer than the message, for the tag: 100 bytes need 116, and any
  // other size gives ORVEL_EBADLEN.
  boxEasy: (out, message, nonce, theirPublic, mySecret) =>
    fill(out, () => sodium.crypto_box_easy(message, nonce, theirPublic, mySecret)),
  boxBeforenm: (out, theirPublic, mySecret) =>
    fill(out, () => sodium.crypto_box_beforenm(theirPublic, mySecret)),
  // A box that doesn't open makes libsodium throw a plain error, which becomes ORVEL_EVERIFY. A
  // key or nonce of the wrong length throws a TypeError and stays ORVEL_EBADLEN.
  boxOpenEasy: (out, box, nonce, theirPublic, mySecret) =>
    fill(out, () => sodium.crypto_box_open_easy(box, nonce, theirPublic, mySecret), ORVEL_EVERIFY),
  boxKeypair: (publicOut, secretOut) =>
    fillAll([publicOut, secretOut], () => {
      const { publicKey, secretKey } = newDhPair();
      return [publicKey, secretKey];
    }),
  secretboxEasy: (out, message, nonce, key) =>
    fill(out, () => sodium.crypto_secretbox_easy(message, nonce, key)),
  secretboxOpenEasy: (out, box, nonce, key) =>
    fill(out, () => sodium.crypto_secretbox_open_easy(box, nonce, key), ORVEL_EVERIFY),
  scalarmult: (out, scalar, point) => fill(out, () => sodium.crypto_scalarmult(scalar, point)),
  scalarmultBase: (out, scalar) => fill(out, () => sodium.crypto_scalarmult_base(scalar)),

  signDetached: (signatureOut, message, secretKey) =>
    fill(signatureOut, () => sodium.crypto_sign_detached(message, secretKey)),
  signVerifyDetached(signature, message, publicKey) {
    // There is no buffer to fill, so the exception is caught here. A signature or key of the wrong
    // length is answered like a wrong signature.
    try {
      const valid = sodium.crypto_sign_verify_detached(signature, message, publicKey);
      return valid ? ORVEL_OK : ORVEL_EVERIFY;
    } catch {
      return ORVEL_EVERIFY;
    }
  },
  signKeypair: (publicOut, secretOut) =>
    fillAll([publicOut, secretOut], () => halves(sodium.crypto_sign_keypair())),
  signSeedKeypair: (publicOut, secretOut, seed) =>
    fillAll([publicOut, secretOut], () => halves(sodium.crypto_sign_seed_keypair(seed))),

  hmacsha256: (out, message, key) => fill(out, () => hmac(sha256, key, message)),
  // The size of `out` decides how much is derived. HKDF with SHA-256 ends at 255 blocks of 32
  // bytes, so more than 8160 fails.
  hkdfSha256: (out, keyMaterial, salt, info) =>
    fill(out, () => hkdf(sha256, keyMaterial, salt, info, out.length)),
  // The null stands for libsodium's secret nonce, which this cipher doesn't use.
  aeadChacha20Poly1305IetfEncrypt: (out, message, additionalData, nonce, key) =>
    fill(out, () =>
      sodium.crypto_aead_chacha20poly1305_ietf_encrypt(message, additionalData, null, nonce, key),
    ),

  argon2id: (password, salt, passes, memoryKiB, length) =>
    guarded("sodium", "argon2id", async () =>
      toList(await run("argon2id", [password, salt, passes, memoryKiB, length])),
    ),
  pbkdf2Sha256: (password, salt, iterations, length) =>
    guarded("sodium", "pbkdf2Sha256", async () =>
      toList(await pbkdf2(password, salt, iterations, length)),
    ),
  powSha256: (challenge, difficulty) =>
    guarded("sodium", "powSha256", () => proveWork(challenge, difficulty)),

  mlkem768Keypair: (publicOut, secretOut) =>
    fillAll([publicOut, secretOut], () => halves(sodium.crypto_kem_mlkem768_keypair())),
  mlkem768SeedKeypair: (publicOut, secretOut, seed) =>
    fillAll([publicOut, secretOut], () => halves(sodium.crypto_kem_mlkem768_seed_keypair(seed))),
  mlkem768Enc(cipherTextOut, sharedOut, publicKey) {
    // Whoever has the seed can work out the shared secret, so it is wiped like one.
    const seed = randomBytes(MLKEM_ENC_SEED_LEN);
    const code = fillAll([cipherTextOut, sharedOut], () => {
      const sent = sodium.crypto_kem_mlkem768_enc_deterministic(publicKey, seed);
      return [sent.ciphertext, sent.sharedSecret];
    });
    // Reached after a failure too, since `fillAll` answers a code where `make` throws.
    seed.fill(0);
    return code;
  },
  // ML-KEM doesn't report an altered ciphertext: it yields an unrelated secret and ORVEL_OK. The
  // mismatch shows only when something encrypted with that secret fails to open.
  mlkem768Dec: (sharedOut, cipherText, secretKey) =>
    fill(sharedOut, () => sodium.crypto_kem_mlkem768_dec(cipherText, secretKey)),
};
