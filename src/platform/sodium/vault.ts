/*
 * Keeps secret keys behind handles, so that callers sign, agree on secrets and decrypt without
 * seeing the key. A new key is sealed into a blob for its slot, then held in memory under a
 * handle; loading a blob later gives a fresh handle. Operations look the handle up and check the
 * key's type before they use the secret. The slot must be unlocked before keys are made, imported,
 * loaded or copied into it, and results are reported as codes.
 */
import { fromUtf8 } from "@/utils/encoding";
import { storageService } from "../storage/storageService";
import { type HeldKey, heldKeys, holdSecret, releaseSecret, secretOf } from "./keyMemory";
import { primitives } from "./primitives";
import {
  destroySlot,
  isUnlocked,
  lockAllSlots,
  lockSlot,
  openForSlot,
  sealForSlot,
  unlockSlot,
} from "./sealing";
import {
  ORVEL_EBADLEN,
  ORVEL_EFAIL,
  ORVEL_ENOKEY,
  ORVEL_EVERIFY,
  ORVEL_OK,
  type SodiumVault,
} from "./types";

const X25519 = 1;
const ED25519 = 2;
const MLKEM768 = 3;
const SECRET32 = 4;
const X25519_PREKEY = 5;

/**
 * Both types hold the same kind of secret and serve the same operations; apart from export,
 * vaultDeriveEd25519 alone tells them apart.
 */
const X25519_FAMILY = [X25519, X25519_PREKEY];
const ED25519_SEED_LEN = 32;
const MLKEM_PUBLIC_AT = 1152;
const MLKEM_PUBLIC_LEN = 1184;
/**
 * The type follows the three magic bytes of a sealed blob, so this must stay in step with the
 * header in sealing.
 */
const BLOB_TYPE_AT = 3;

/**
 * Also the list of known types: one that is missing here can't be generated, imported or loaded.
 */
const secretLengths = new Map([
  [X25519, 32],
  [ED25519, 64],
  [MLKEM768, 2400],
  [SECRET32, 32],
  [X25519_PREKEY, 32],
]);

/**
 * The public keys written here are thrown away, because writePublic gets them from the secret
 * afterwards. The remaining types are plain random bytes of their full length.
 */
function generateSecret(type: number, secretOut: Uint8Array): number {
  if (type === ED25519) return primitives.signKeypair(new Uint8Array(32), secretOut);
  if (type === MLKEM768) {
    return primitives.mlkem768Keypair(new Uint8Array(MLKEM_PUBLIC_LEN), secretOut);
  }
  return primitives.randombytes(secretOut);
}

function writePublic(type: number, secret: Uint8Array, out: Uint8Array): number {
  if (X25519_FAMILY.includes(type)) return primitives.scalarmultBase(out, secret);
  // An Ed25519 secret of 64 bytes is the seed followed by the public key, and an ML-KEM secret
  // carries its public key at 1152 to 2335. SECRET32 has no public key, so its output must be
  // empty.
  const publicKey =
    type === ED25519
      ? secret.subarray(ED25519_SEED_LEN)
      : type === MLKEM768
        ? secret.subarray(MLKEM_PUBLIC_AT, MLKEM_PUBLIC_AT + MLKEM_PUBLIC_LEN)
        : secret.subarray(0, 0);
  if (publicKey.length !== out.length) return ORVEL_EBADLEN;
  out.set(publicKey);
  return ORVEL_OK;
}

/** Opens a new key in memory. Takes the secret over, and wipes it if that fails. */
function admit(key: HeldKey, handleOut: Uint8Array, publicOut: Uint8Array): number {
  // The public key comes first: if its output has the wrong length, no handle is given out.
  const code = writePublic(key.type, key.secret, publicOut);
  if (code === ORVEL_OK) holdSecret(handleOut, key);
  else key.secret.fill(0);
  return code;
}

/** Seals a new key and opens it in memory. Takes the secret over. */
function store(
  key: HeldKey,
  handleOut: Uint8Array,
  blobOut: Uint8Array,
  publicOut: Uint8Array,
): number {
  // sealForSlot throws for a locked slot, so callers check isUnlocked beforehand. For a secret of
  // 32 bytes in the slot "self", the blob is 46 + 4 + 32 = 82 bytes long, and blobOut must match
  // exactly.
  const blob = sealForSlot(key.slot, key.type, key.secret);
  if (blob.length !== blobOut.length) {
    key.secret.fill(0);
    return ORVEL_EBADLEN;
  }
  const code = admit(key, handleOut, publicOut);
  // Written last, so a failure leaves the caller's blob untouched.
  if (code === ORVEL_OK) blobOut.set(blob);
  return code;
}

/** Runs `use` on the secret of a key of one of these types. */
function withSecret(
  handle: Uint8Array,
  types: readonly number[],
  use: (secret: Uint8Array, key: HeldKey) => number,
): number {
  const key = secretOf(handle);
  if (!key) return ORVEL_ENOKEY;
  // An unknown handle answers ORVEL_ENOKEY, a key of another type ORVEL_EFAIL.
  return types.includes(key.type) ? use(key.secret, key) : ORVEL_EFAIL;
}

export const vault: SodiumVault = {
  ...storageService("sodium", ["vaultDestroyProfile"], {
    vaultUnlock: unlockSlot,
    vaultDestroyProfile: destroySlot,
  }),
  vaultLock(slot) {
    lockSlot(slot);
    return ORVEL_OK;
  },
  vaultLockAll() {
    lockAllSlots();
    return ORVEL_OK;
  },

  vaultGenerate(handleOut, blobOut, publicOut, slotBytes, type) {
    const slot = fromUtf8(slotBytes);
    const length = secretLengths.get(type);
    if (!isUnlocked(slot)) return ORVEL_ENOKEY;
    if (length === undefined) return ORVEL_EFAIL;
    const secret = new Uint8Array(length);
    const code = generateSecret(type, secret);
    return code === ORVEL_OK ? store({ slot, type, secret }, handleOut, blobOut, publicOut) : code;
  },
  vaultImport(handleOut, blobOut, publicOut, slotBytes, type, secret) {
    const slot = fromUtf8(slotBytes);
    if (!isUnlocked(slot)) return ORVEL_ENOKEY;
    // An unknown type has no length and so ends here too, with ORVEL_EBADLEN, where vaultGenerate
    // answers ORVEL_EFAIL.
    if (secret.length !== secretLengths.get(type)) return ORVEL_EBADLEN;
    // A copy, since store takes its secret over and wipes it on failure; the caller's array stays
    // as it was.
    return store({ slot, type, secret: secret.slice() }, handleOut, blobOut, publicOut);
  },
  vaultLoad(handleOut, publicOut, slotBytes, blob) {
    const slot = fromUtf8(slotBytes);
    if (!isUnlocked(slot)) return ORVEL_ENOKEY;
    // This byte is not yet authenticated. openForSlot builds the expected header from it and
    // decrypts with that, so a changed type fails there. An empty blob counts as type 0, which is
    // unknown, and answers ORVEL_EVERIFY.
    const type = blob[BLOB_TYPE_AT] ?? 0;
    const secret = secretLengths.has(type) ? openForSlot(slot, type, blob) : null;
    return secret ? admit({ slot, type, secret }, handleOut, publicOut) : ORVEL_EVERIFY;
  },
  /** The X25519 secret is the Ed25519 seed, so one secret of 32 bytes restores both keys. */
  vaultDeriveEd25519: (handleOut, blobOut, publicOut, source) =>
    withSecret(source, [X25519], (seed, { slot }) => {
      const secret = new Uint8Array(64);
      // The separate public key is dropped, as the second half of the secret repeats it.
      const code = primitives.signSeedKeypair(new Uint8Array(32), secret, seed);
      if (code !== ORVEL_OK) return code;
      return store({ slot, type: ED25519, secret }, handleOut, blobOut, publicOut);
    }),
  vaultCopy(handleOut, blobOut, source, targetSlot) {
    const key = secretOf(source);
    const slot = fromUtf8(targetSlot);
    // One code for two cases: the source handle is not held, or the target slot is locked.
    if (!key || !isUnlocked(slot)) return ORVEL_ENOKEY;
    // The secret is sealed anew, because a blob of the source slot names that slot and opens under
    // its key alone.
    const blob = sealForSlot(slot, key.type, key.secret);
    if (blob.length !== blobOut.length) return ORVEL_EBADLEN;
    blobOut.set(blob);
    // The copy gets its own array, so wiping one key's secret leaves the other usable.
    holdSecret(handleOut, { ...key, slot, secret: key.secret.slice() });
    return ORVEL_OK;
  },
  vaultRelease: (handle) => (releaseSecret(handle) ? ORVEL_OK : ORVEL_ENOKEY),

  vaultSign: (handle, signatureOut, message) =>
    withSecret(handle, [ED25519], (secret) =>
      primitives.signDetached(signatureOut, message, secret),
    ),
  vaultScalarmult: (handle, out, theirPublic) =>
    withSecret(handle, X25519_FAMILY, (secret) => primitives.scalarmult(out, secret, theirPublic)),
  vaultBox: (handle, out, message, nonce, theirPublic) =>
    withSecret(handle, X25519_FAMILY, (secret) =>
      primitives.boxEasy(out, message, nonce, theirPublic, secret),
    ),
  vaultBoxOpen: (handle, out, box, nonce, theirPublic) =>
    withSecret(handle, X25519_FAMILY, (secret) =>
      primitives.boxOpenEasy(out, box, nonce, theirPublic, secret),
    ),
  vaultMlkem768Dec: (handle, sharedOut, cipherText) =>
    withSecret(handle, [MLKEM768], (secret) =>
      primitives.mlkem768Dec(sharedOut, cipherText, secret),
    ),
  vaultExport: (handle, type, out) =>
    withSecret(handle, [type], (secret) => {
      // The caller must name the key's exact type and give an output of its exact length, such as
      // 64 bytes for Ed25519.
      if (secret.length !== out.length) return ORVEL_EBADLEN;
      out.set(secret);
      return ORVEL_OK;
    }),
  vaultLiveKeys: heldKeys,
};
