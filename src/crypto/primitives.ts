/*
 * Puts length checks and uniform error handling between the app and `OrvelSodium`. Inputs of a
 * fixed size are checked first; then `make`, `makeShared`, `makePair` or `openBox` allocates an
 * output of the exact size, passes it to the binding to be filled, and turns the returned code
 * into a result or an error. A box that does not authenticate gives null, while a wrong size or
 * another failure code throws. Password derivations and the proof of work are asynchronous
 * instead, and their answers are checked for shape on arrival. The module keeps no state between
 * calls, and the caller keeps ownership of the keys it passes in.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { OrvelSodium } from "@/platform/sodium";
import { ORVEL_EFAIL, ORVEL_EVERIFY, ORVEL_OK } from "@/platform/sodium/types";
import { fromHex, tryFromB64, utf8 } from "@/utils/encoding";

/** The app's cryptography on raw key bytes. Secrets that stay in the vault: `vault.ts`. */

export { sha256 };

/**
 * One constant for several kinds of 32 bytes: box, secretbox and AEAD keys, Ed25519 public keys
 * and seeds, and ML-KEM shared secrets. A change for one of them would change them all.
 */
const KEY_LEN = 32;
const BOX_NONCE_LEN = 24;
/**
 * What a box or AEAD output is longer than its message: 10 bytes become 26, and an empty message
 * still gives 16.
 */
const TAG_LEN = 16;
const SIGN_SECRET_LEN = 64;
const SIGNATURE_LEN = 64;
const AEAD_NONCE_LEN = 12;
const MLKEM_PUBLIC_LEN = 1184;
const MLKEM_SECRET_LEN = 2400;
const MLKEM_CIPHERTEXT_LEN = 1088;
const MLKEM_SEED_LEN = 64;
/** A decapsulation key holds the public key from here on. */
const MLKEM_PUBLIC_AT = 1152;
/**
 * The ceiling of HKDF with SHA-256, which can give at most 255 blocks of 32 bytes: 255 * 32 =
 * 8160.
 */
const HKDF_MAX_LEN = 8160;
const PASSWORD_MAX_LEN = 65_536;
export const POW_DIFFICULTY_MAX = 32;

export interface KeyPair {
  publicKey: Uint8Array;
  secretKey: Uint8Array;
}

/**
 * Stands in for an absent salt, info or additional data, so that the binding gets an array in each
 * case. It can be shared because it has no bytes to overwrite.
 */
const NOTHING = new Uint8Array(0);
const LOW_ORDER_POINT = "scalarMult: low-order point (all-zero shared secret)";

/**
 * Returns plain void, so the compiler narrows no type after a call. That is why `takeList` still
 * needs its cast, and why `powSha256` throws by itself before it returns a string.
 */
function need(condition: boolean, complaint: string): void {
  if (!condition) throw new Error(complaint);
}

const needLength = (bytes: Uint8Array, length: number, complaint: string) =>
  need(bytes.length === length, complaint);

/**
 * Both ends are included. The integer test also refuses NaN, infinities and fractions.
 */
const needRange = (value: number, min: number, max: number, complaint: string) =>
  need(Number.isInteger(value) && value >= min && value <= max, complaint);

/**
 * Accepts a single code. A caller for which another code has a meaning must look at it before it
 * gets here, as `makeShared` and `openBox` do.
 */
function check(code: number, label: string): void {
  need(code === ORVEL_OK, `orvel-sodium: ${label} failed (${code})`);
}

/** Allocates the output, lets `call` fill it and answers it. */
function make(length: number, label: string, call: (out: Uint8Array) => number): Uint8Array {
  const out = new Uint8Array(length);
  // Throws before the return, so an output that was filled only in part does not reach a caller.
  check(call(out), label);
  return out;
}

/** As `make`, with an error of its own for a public key that yields an all-zero secret. */
function makeShared(
  length: number,
  label: string,
  lowOrder: string,
  call: (out: Uint8Array) => number,
): Uint8Array {
  // The inner function sees the code before `make` does. ORVEL_EFAIL becomes the given message
  // about the key; other codes are handed on to the general check.
  return make(length, label, (out) => {
    const code = call(out);
    need(code !== ORVEL_EFAIL, lowOrder);
    return code;
  });
}

/** Null when the box does not authenticate. */
function openBox(
  box: Uint8Array,
  label: string,
  call: (out: Uint8Array) => number,
): Uint8Array | null {
  // Without this, a box of 15 bytes would ask for an array of length -1 and end in a RangeError. A
  // box of exactly 16 bytes goes on and can open to an empty message, which is not null.
  if (box.length < TAG_LEN) return null;
  const out = new Uint8Array(box.length - TAG_LEN);
  const code = call(out);
  // Only a failed authentication becomes null. Other codes go to `check` and throw, so a caller
  // can tell a bad box from a failing library.
  if (code === ORVEL_EVERIFY) return null;
  check(code, label);
  return out;
}

function makePair(
  publicLength: number,
  secretLength: number,
  label: string,
  call: (publicKey: Uint8Array, secretKey: Uint8Array) => number,
): KeyPair {
  const publicKey = new Uint8Array(publicLength);
  // `make` watches only the secret key; the public key is filled on the side by the same call. One
  // code covers both, so on failure neither half is returned.
  const secretKey = make(secretLength, label, (out) => call(publicKey, out));
  return { publicKey, secretKey };
}

function needBoxKeys(theirPublic: Uint8Array, mySecret: Uint8Array): void {
  needLength(theirPublic, KEY_LEN, "bad public key size");
  needLength(mySecret, KEY_LEN, "bad secret key size");
}

function encryptBox(
  message: Uint8Array,
  nonce: Uint8Array,
  theirPublic: Uint8Array,
  mySecret: Uint8Array,
): Uint8Array {
  needBoxKeys(theirPublic, mySecret);
  needLength(nonce, BOX_NONCE_LEN, "bad nonce size");
  return makeShared(message.length + TAG_LEN, "box", "box: low-order public key", (out) =>
    OrvelSodium.boxEasy(out, message, nonce, theirPublic, mySecret),
  );
}

/**
 * Object.assign adds the members to `encryptBox` itself and returns it, so `box(...)` and
 * `box.open(...)` work on one object.
 */
const box = Object.assign(encryptBox, {
  before(theirPublic: Uint8Array, mySecret: Uint8Array): Uint8Array {
    needBoxKeys(theirPublic, mySecret);
    return makeShared(KEY_LEN, "box.before", LOW_ORDER_POINT, (out) =>
      OrvelSodium.boxBeforenm(out, theirPublic, mySecret),
    );
  },
  // Reports trouble in two ways: keys or a nonce of the wrong size throw, a box that was altered
  // or made with other keys gives null.
  open(
    boxed: Uint8Array,
    nonce: Uint8Array,
    theirPublic: Uint8Array,
    mySecret: Uint8Array,
  ): Uint8Array | null {
    needBoxKeys(theirPublic, mySecret);
    needLength(nonce, BOX_NONCE_LEN, "bad nonce size");
    return openBox(boxed, "box.open", (out) =>
      OrvelSodium.boxOpenEasy(out, boxed, nonce, theirPublic, mySecret),
    );
  },
  keyPair: Object.assign(
    (): KeyPair =>
      makePair(KEY_LEN, KEY_LEN, "box.keyPair", (publicKey, secretKey) =>
        OrvelSodium.boxKeypair(publicKey, secretKey),
      ),
    {
      fromSecretKey(secretKey: Uint8Array): KeyPair {
        needLength(secretKey, KEY_LEN, "bad secret key size");
        const publicKey = make(KEY_LEN, "box.keyPair.fromSecretKey", (out) =>
          OrvelSodium.scalarmultBase(out, secretKey),
        );
        // The copy keeps the pair apart from the caller's array: wiping either one leaves the
        // other intact.
        return { publicKey, secretKey: secretKey.slice() };
      },
    },
  ),
  publicKeyLength: KEY_LEN,
  secretKeyLength: KEY_LEN,
  nonceLength: BOX_NONCE_LEN,
  overheadLength: TAG_LEN,
});

function needSecretboxSizes(nonce: Uint8Array, key: Uint8Array): void {
  needLength(key, KEY_LEN, "bad key size");
  needLength(nonce, BOX_NONCE_LEN, "bad nonce size");
}

const secretbox = Object.assign(
  (message: Uint8Array, nonce: Uint8Array, key: Uint8Array): Uint8Array => {
    needSecretboxSizes(nonce, key);
    return make(message.length + TAG_LEN, "secretbox", (out) =>
      OrvelSodium.secretboxEasy(out, message, nonce, key),
    );
  },
  {
    open(boxed: Uint8Array, nonce: Uint8Array, key: Uint8Array): Uint8Array | null {
      needSecretboxSizes(nonce, key);
      return openBox(boxed, "secretbox.open", (out) =>
        OrvelSodium.secretboxOpenEasy(out, boxed, nonce, key),
      );
    },
    keyLength: KEY_LEN,
    nonceLength: BOX_NONCE_LEN,
    overheadLength: TAG_LEN,
  },
);

const scalarMult = Object.assign(
  (scalar: Uint8Array, point: Uint8Array): Uint8Array => {
    needLength(scalar, KEY_LEN, "bad n size");
    needLength(point, KEY_LEN, "bad p size");
    // The point comes from the other side, so the low-order case needs its own message. `base`
    // multiplies the fixed base point and can do with `make`.
    return makeShared(KEY_LEN, "scalarMult", LOW_ORDER_POINT, (out) =>
      OrvelSodium.scalarmult(out, scalar, point),
    );
  },
  {
    base(scalar: Uint8Array): Uint8Array {
      needLength(scalar, KEY_LEN, "bad n size");
      return make(KEY_LEN, "scalarMult.base", (out) => OrvelSodium.scalarmultBase(out, scalar));
    },
  },
);

const sign = {
  detached: Object.assign(
    (message: Uint8Array, secretKey: Uint8Array): Uint8Array => {
      needLength(secretKey, SIGN_SECRET_LEN, "bad secret key size");
      return make(SIGNATURE_LEN, "sign.detached", (out) =>
        OrvelSodium.signDetached(out, message, secretKey),
      );
    },
    {
      /** Use `verifyDetached`, which also refuses signatures that were altered in form. */
      verify(message: Uint8Array, signature: Uint8Array, publicKey: Uint8Array): boolean {
        needLength(signature, SIGNATURE_LEN, "bad signature size");
        needLength(publicKey, KEY_LEN, "bad public key size");
        // Here a code other than ORVEL_OK means false and does not throw. Wrong sizes have already
        // thrown above.
        return OrvelSodium.signVerifyDetached(signature, message, publicKey) === ORVEL_OK;
      },
    },
  ),
  keyPair: Object.assign(
    (): KeyPair =>
      makePair(KEY_LEN, SIGN_SECRET_LEN, "sign.keyPair", (publicKey, secretKey) =>
        OrvelSodium.signKeypair(publicKey, secretKey),
      ),
    {
      // Deterministic: the same seed gives the same pair again, so the seed deserves the same care
      // as the secret key.
      fromSeed(seed: Uint8Array): KeyPair {
        needLength(seed, KEY_LEN, "bad seed size");
        return makePair(KEY_LEN, SIGN_SECRET_LEN, "sign.keyPair.fromSeed", (publicKey, secretKey) =>
          OrvelSodium.signSeedKeypair(publicKey, secretKey, seed),
        );
      },
    },
  ),
  publicKeyLength: KEY_LEN,
  secretKeyLength: SIGN_SECRET_LEN,
  seedLength: KEY_LEN,
  signatureLength: SIGNATURE_LEN,
};

export const nacl = {
  box,
  secretbox,
  scalarMult,
  sign,
  randomBytes: (count: number): Uint8Array =>
    make(count, "randombytes", (out) => OrvelSodium.randombytes(out)),
  /** Constant time. Empty arrays are never equal. */
  verify: (a: Uint8Array, b: Uint8Array): boolean =>
    a.length > 0 && a.length === b.length && OrvelSodium.memcmp(a, b) === ORVEL_OK,
};

export const ml_kem768 = {
  keygen(seed?: Uint8Array): KeyPair {
    // The seed is optional. When it is given, its length is checked here and the pair is derived
    // from it; otherwise the binding makes a pair without one.
    if (seed) needLength(seed, MLKEM_SEED_LEN, "ml_kem768.keygen: seed must be 64 bytes");
    return makePair(
      MLKEM_PUBLIC_LEN,
      MLKEM_SECRET_LEN,
      "mlkem768 keygen",
      (publicKey, secretKey) =>
        seed
          ? OrvelSodium.mlkem768SeedKeypair(publicKey, secretKey, seed)
          : OrvelSodium.mlkem768Keypair(publicKey, secretKey),
    );
  },
  encapsulate(publicKey: Uint8Array): { cipherText: Uint8Array; sharedSecret: Uint8Array } {
    needLength(publicKey, MLKEM_PUBLIC_LEN, "ml_kem768.encapsulate: bad public key size");
    // Filled on the side by the call that fills the shared secret, as the public key is in
    // `makePair`.
    const cipherText = new Uint8Array(MLKEM_CIPHERTEXT_LEN);
    const sharedSecret = make(KEY_LEN, "mlkem768 encapsulate", (out) =>
      OrvelSodium.mlkem768Enc(cipherText, out, publicKey),
    );
    return { cipherText, sharedSecret };
  },
  // ML-KEM does not report an altered ciphertext of the right size: it yields a different secret.
  // The mismatch shows only when something encrypted under that secret fails to authenticate.
  decapsulate(cipherText: Uint8Array, secretKey: Uint8Array): Uint8Array {
    needLength(cipherText, MLKEM_CIPHERTEXT_LEN, "ml_kem768.decapsulate: bad ciphertext size");
    needLength(secretKey, MLKEM_SECRET_LEN, "ml_kem768.decapsulate: bad secret key size");
    return make(KEY_LEN, "mlkem768 decapsulate", (out) =>
      OrvelSodium.mlkem768Dec(out, cipherText, secretKey),
    );
  },
  getPublicKey(secretKey: Uint8Array): Uint8Array {
    needLength(secretKey, MLKEM_SECRET_LEN, "ml_kem768.getPublicKey: bad secret key size");
    // Needs no call to the binding: bytes 1152 to 2335 of the 2400 are the public key. `slice`
    // copies them, so the result does not keep a view of the secret key.
    return secretKey.slice(MLKEM_PUBLIC_AT, MLKEM_PUBLIC_AT + MLKEM_PUBLIC_LEN);
  },
};

/**
 * The key comes first here but last in the binding. Both are byte arrays, so the compiler would
 * not notice a swap.
 */
export const hmacSha256 = (key: Uint8Array, message: Uint8Array): Uint8Array =>
  make(32, "hmacSha256", (out) => OrvelSodium.hmacsha256(out, message, key));

export function hkdfSha256(
  keyMaterial: Uint8Array,
  salt: Uint8Array | undefined,
  info: Uint8Array | undefined,
  length: number,
): Uint8Array {
  // Zero is refused too; an empty key is no valid answer.
  needRange(length, 1, HKDF_MAX_LEN, "hkdfSha256: length must be 1..8160");
  return make(length, "hkdfSha256", (out) =>
    OrvelSodium.hkdfSha256(out, keyMaterial, salt ?? NOTHING, info ?? NOTHING),
  );
}

export const hmacSHA256 = hmacSha256;

/**
 * Differs from `hkdfSha256` in that `info` may be text, which is encoded as UTF-8, and that the
 * length defaults to 32.
 */
export const hkdfSHA256 = (
  keyMaterial: Uint8Array,
  salt: Uint8Array | undefined,
  info: Uint8Array | string | undefined,
  length = 32,
): Uint8Array =>
  hkdfSha256(keyMaterial, salt, typeof info === "string" ? utf8(info) : info, length);

/**
 * The caller supplies the nonce and must not use one twice under the same key, since
 * ChaCha20-Poly1305 loses its protection then. The binding takes the arguments in another order,
 * with nonce and key last.
 */
export function aeadChacha20Poly1305IetfEncrypt(
  key: Uint8Array,
  nonce: Uint8Array,
  message: Uint8Array,
  additionalData: Uint8Array = NOTHING,
): Uint8Array {
  needLength(key, KEY_LEN, "aead: bad key size");
  needLength(nonce, AEAD_NONCE_LEN, "aead: bad nonce size");
  return make(message.length + TAG_LEN, "aeadEncrypt", (out) =>
    OrvelSodium.aeadChacha20Poly1305IetfEncrypt(out, message, additionalData, nonce, key),
  );
}

/** Takes over the list of byte values that a password derivation delivers, and wipes it. */
function takeList(list: unknown, length: number, label: string): Uint8Array {
  try {
    const complete = Array.isArray(list) && list.length === length;
    need(complete, `orvel-sodium: ${label} failed`);
    // The copy is complete before `finally` runs, so wiping the list does not touch the result. A
    // list of 31 values where 32 were due is wiped as well, although the call throws.
    return Uint8Array.from(list as number[]);
  } finally {
    if (Array.isArray(list)) list.fill(0);
  }
}

interface Argon2Options {
  /** Passes. */
  t: number;
  /** Memory in KiB. */
  m: number;
  /** Lanes. */
  p: number;
  /**
   * Length of the derived key in bytes.
   */
  dkLen: number;
}

export async function argon2id(
  password: Uint8Array,
  salt: Uint8Array,
  { t, m, p, dkLen }: Argon2Options,
): Promise<Uint8Array> {
  // The lane count is not passed on to the binding below. Accepting another value would silently
  // derive a key that does not match the parameters asked for. As the function is async, this and
  // the other checks reject the promise instead of throwing at the call.
  need(p === 1, "argon2id: only p = 1 is supported");
  needRange(dkLen, 16, 64, "argon2id: dkLen must be 16..64");
  needRange(salt.length, 8, 64, "argon2id: salt must be 8..64 bytes");
  need(password.length <= PASSWORD_MAX_LEN, "argon2id: password too long");
  needRange(t, 1, 16, "argon2id: t must be 1..16");
  // The upper end is 256 MiB.
  needRange(m, 8, 262_144, "argon2id: m must be 8..262144 KiB");
  return takeList(await OrvelSodium.argon2id(password, salt, t, m, dkLen), dkLen, "argon2id");
}

export async function pbkdf2Sha256(
  password: Uint8Array,
  salt: Uint8Array,
  iterations: number,
  dkLen: number,
): Promise<Uint8Array> {
  needRange(dkLen, 1, 64, "pbkdf2Sha256: dkLen must be 1..64");
  needRange(iterations, 1, 10_000_000, "pbkdf2Sha256: iterations must be 1..10000000");
  need(password.length <= PASSWORD_MAX_LEN, "pbkdf2Sha256: password too long");
  need(salt.length <= 1024, "pbkdf2Sha256: salt too long");
  const list = await OrvelSodium.pbkdf2Sha256(password, salt, iterations, dkLen);
  return takeList(list, dkLen, "pbkdf2Sha256");
}

/** Delivers the nonce that solves the challenge. */
export async function powSha256(challenge: Uint8Array, difficulty: number): Promise<string> {
  needRange(challenge.length, 1, 512, "powSha256: challenge must be 1..512 bytes");
  needRange(difficulty, 0, POW_DIFFICULTY_MAX, "powSha256: difficulty must be 0..32");
  const nonce: unknown = await OrvelSodium.powSha256(challenge, difficulty);
  // Eight lowercase hex digits, which is 32 bits: "0000002a" passes, "2a" and "0000002A" do not.
  // The answer is typed as unknown, so this test is also what makes it a string for the compiler.
  if (typeof nonce !== "string" || !/^[0-9a-f]{8}$/.test(nonce)) {
    throw new Error("orvel-sodium: powSha256 failed");
  }
  return nonce;
}

/** The order of the Ed25519 group, 2^252 + 27742317777372353535851937790883648493, little-endian. */
const GROUP_ORDER = fromHex("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010");

/** A signature's second half is a number that must lie below the group order. */
export function isCanonicalScalar(signature: Uint8Array): boolean {
  // Answers false where `nacl.sign.detached.verify` would throw, so `verifyDetached` returns false
  // for a signature of the wrong length. A public key of the wrong length still throws there.
  if (signature.length !== SIGNATURE_LEN) return false;
  // Goes from the most significant byte down, as both numbers are little-endian, and the first
  // difference decides. The order's top byte is 0x10: a signature ending in 0x0f gives 15 - 16 =
  // -1 and passes at once, one ending in 0x11 gives 1 and is refused.
  for (let i = 31; i >= 0; i--) {
    const difference = (signature[32 + i] ?? 0) - (GROUP_ORDER[i] ?? 0);
    if (difference !== 0) return difference < 0;
  }
  // Reached when all 32 bytes match: the order itself is not below the order.
  return false;
}

/** Every signature is verified here. */
export const verifyDetached = (
  message: Uint8Array,
  signature: Uint8Array,
  publicKey: Uint8Array,
): boolean =>
  isCanonicalScalar(signature) && nacl.sign.detached.verify(message, signature, publicKey);

/** The prefix of a secret that the vault has sealed. */
export const VAULT_PREFIX = "vault1:";

const withoutPrefix = (stored: string) =>
  stored.startsWith(VAULT_PREFIX) ? stored.slice(VAULT_PREFIX.length) : stored;

/** Whether a stored secret reads back as it was written; constant time. */
export function secretB64Equals(readBack: unknown, written: string): boolean {
  if (typeof readBack !== "string") return false;
  // A sealed and an unsealed value count as different even if the rest of the text is the same.
  if (readBack.startsWith(VAULT_PREFIX) !== written.startsWith(VAULT_PREFIX)) return false;
  const a = tryFromB64(withoutPrefix(readBack));
  const b = tryFromB64(withoutPrefix(written));
  if (!a || !b) return false;
  // The comparison needs equal lengths, so unequal ones take the path below.
  if (a.length === b.length) return nacl.verify(a, b);
  nacl.verify(b, b); // costs as much as a real comparison
  return false;
}
