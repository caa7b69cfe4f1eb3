/** What every synchronous operation of `OrvelSodium` answers. */
export const ORVEL_OK = 0;
/** Authentication or verification failed. */
export const ORVEL_EVERIFY = 1;
export const ORVEL_EBADLEN = -1;
/** The operation failed; from a Diffie-Hellman operation: a low-order point. */
export const ORVEL_EFAIL = -2;
/** The profile is locked, or the handle was released. */
export const ORVEL_ENOKEY = -3;
export const ORVEL_ERATCHET_STATE = -10;
export const ORVEL_ERATCHET_NO_CHAIN = -11;
export const ORVEL_ERATCHET_TOO_MANY_SKIPPED = -12;
export const ORVEL_ERATCHET_LOW_ORDER = -13;
/** A hybrid session got a message without its post-quantum material. */
export const ORVEL_ERATCHET_DOWNGRADE = -14;
export const ORVEL_ERATCHET_PQ = -15;

/**
 * The phone's crypto module. The caller allocates every output at its exact final size; outputs
 * come first, inputs after them, and the handle of an existing vault key before everything.
 * Synchronous operations answer one of the codes above.
 *
 * In Kotlin an output is a `Uint8Array` of Expo's typed arrays, which is the caller's own memory. A
 * `ByteArray` is a copy: filling it gives keys of zeros, without an error.
 */
export interface OrvelSodiumModule extends SodiumPrimitives, SodiumVault, SodiumRatchet {}

type Bytes = Uint8Array;

export interface SodiumPrimitives {
  init(): number;
  randombytes(out: Bytes): number;
  /** Constant time; both have the same length, which is not zero. */
  memcmp(a: Bytes, b: Bytes): number;

  boxEasy(out: Bytes, message: Bytes, nonce: Bytes, theirPublic: Bytes, mySecret: Bytes): number;
  boxBeforenm(out: Bytes, theirPublic: Bytes, mySecret: Bytes): number;
  boxOpenEasy(out: Bytes, box: Bytes, nonce: Bytes, theirPublic: Bytes, mySecret: Bytes): number;
  boxKeypair(publicOut: Bytes, secretOut: Bytes): number;
  secretboxEasy(out: Bytes, message: Bytes, nonce: Bytes, key: Bytes): number;
  secretboxOpenEasy(out: Bytes, box: Bytes, nonce: Bytes, key: Bytes): number;
  scalarmult(out: Bytes, scalar: Bytes, point: Bytes): number;
  scalarmultBase(out: Bytes, scalar: Bytes): number;

  signDetached(signatureOut: Bytes, message: Bytes, secretKey: Bytes): number;
  signVerifyDetached(signature: Bytes, message: Bytes, publicKey: Bytes): number;
  signKeypair(publicOut: Bytes, secretOut: Bytes): number;
  signSeedKeypair(publicOut: Bytes, secretOut: Bytes, seed: Bytes): number;

  hmacsha256(out: Bytes, message: Bytes, key: Bytes): number;
  hkdfSha256(out: Bytes, keyMaterial: Bytes, salt: Bytes, info: Bytes): number;
  aeadChacha20Poly1305IetfEncrypt(
    out: Bytes,
    message: Bytes,
    additionalData: Bytes,
    nonce: Bytes,
    key: Bytes,
  ): number;

  /** `passes` over `memoryKiB`; delivers a list of `length` byte values. */
  argon2id(
    password: Bytes,
    salt: Bytes,
    passes: number,
    memoryKiB: number,
    length: number,
  ): Promise<number[]>;
  pbkdf2Sha256(password: Bytes, salt: Bytes, iterations: number, length: number): Promise<number[]>;
  /** Delivers the nonce: 8 lower-case hexadecimal characters. */
  powSha256(challenge: Bytes, difficulty: number): Promise<string>;

  mlkem768Keypair(publicOut: Bytes, secretOut: Bytes): number;
  mlkem768SeedKeypair(publicOut: Bytes, secretOut: Bytes, seed: Bytes): number;
  mlkem768Enc(cipherTextOut: Bytes, sharedOut: Bytes, publicKey: Bytes): number;
  mlkem768Dec(sharedOut: Bytes, cipherText: Bytes, secretKey: Bytes): number;
}

/** Slots are their UTF-8 bytes, except in the three operations that take them as text. */
export interface SodiumVault {
  vaultUnlock(slot: string): Promise<unknown>;
  vaultDestroyProfile(slot: string): Promise<unknown>;
  vaultLock(slot: string): number;
  vaultLockAll(): number;

  vaultGenerate(
    handleOut: Bytes,
    blobOut: Bytes,
    publicOut: Bytes,
    slot: Bytes,
    typeCode: number,
  ): number;
  vaultImport(
    handleOut: Bytes,
    blobOut: Bytes,
    publicOut: Bytes,
    slot: Bytes,
    typeCode: number,
    secret: Bytes,
  ): number;
  vaultLoad(handleOut: Bytes, publicOut: Bytes, slot: Bytes, blob: Bytes): number;
  vaultDeriveEd25519(handleOut: Bytes, blobOut: Bytes, publicOut: Bytes, source: Bytes): number;
  vaultCopy(handleOut: Bytes, blobOut: Bytes, source: Bytes, targetSlot: Bytes): number;
  vaultRelease(handle: Bytes): number;

  vaultSign(handle: Bytes, signatureOut: Bytes, message: Bytes): number;
  vaultScalarmult(handle: Bytes, out: Bytes, theirPublic: Bytes): number;
  vaultBox(handle: Bytes, out: Bytes, message: Bytes, nonce: Bytes, theirPublic: Bytes): number;
  vaultBoxOpen(handle: Bytes, out: Bytes, box: Bytes, nonce: Bytes, theirPublic: Bytes): number;
  vaultMlkem768Dec(handle: Bytes, sharedOut: Bytes, cipherText: Bytes): number;
  vaultExport(handle: Bytes, typeCode: number, out: Bytes): number;
  /** How many keys are held. */
  vaultLiveKeys(): number;
}

/** Each answers a new sealed state and its summary; the old state stays usable. */
export interface SodiumRatchet {
  ratchetInitAlice(
    sealedOut: Bytes,
    infoOut: Bytes,
    slot: Bytes,
    rootKey: Bytes,
    theirRatchetPublic: Bytes,
    /** Empty when there is none. */
    theirMlkemPublic: Bytes,
  ): number;
  ratchetInitBob(
    sealedOut: Bytes,
    infoOut: Bytes,
    slot: Bytes,
    rootKey: Bytes,
    signedPrekeyHandle: Bytes,
    /** Empty when there is none. */
    mlkemPrekeyHandle: Bytes,
  ): number;
  ratchetEncrypt(
    sealedOut: Bytes,
    infoOut: Bytes,
    headerOut: Bytes,
    /** 24 + the message's length + 16. */
    nonceAndCipherTextOut: Bytes,
    slot: Bytes,
    sealed: Bytes,
    message: Bytes,
  ): number;
  ratchetDecrypt(
    sealedOut: Bytes,
    infoOut: Bytes,
    messageOut: Bytes,
    slot: Bytes,
    sealed: Bytes,
    header: Bytes,
    nonceAndCipherText: Bytes,
  ): number;
  ratchetTrim(
    sealedOut: Bytes,
    infoOut: Bytes,
    slot: Bytes,
    sealed: Bytes,
    maxSkipped: number,
  ): number;
  ratchetImport(sealedOut: Bytes, infoOut: Bytes, slot: Bytes, plainState: Bytes): number;
}
