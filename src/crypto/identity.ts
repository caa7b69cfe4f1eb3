import { toB64, tryFromB64 } from "@/utils/encoding";
import { deriveOrvelId } from "./orvelId";
import { nacl } from "./primitives";
import {
  isVaultStored,
  type StoredKey,
  type StoredSecret,
  toStored,
  type VaultKey,
  vault,
} from "./vault";

/** One user's keys, open in the vault. */
export interface Identity {
  orvelId: string;
  publicKey: Uint8Array;
  publicKeyB64: string;
  secretKey: VaultKey;
  signingPublicKey: Uint8Array;
  signingPublicKeyB64: string;
  signingSecretKey: VaultKey;
  secretKeyStored: StoredSecret;
  signingSecretKeyStored: StoredSecret;
  createdAt: number;
}

/** The persisted form. Records from before signing keys lack these two fields, or have them empty. */
export interface StoredIdentity {
  /** Never trusted: it is derived again from the key. */
  orvelId: string;
  publicKeyB64: string;
  secretKeyStored: StoredSecret;
  signingPublicKeyB64?: string | null;
  signingSecretKeyStored?: StoredSecret | null;
  createdAt: number;
}

const SECRET_MISMATCH = "identity corrupted: secretKey does not match publicKeyB64";
const SIGNING_MISMATCH = "identity corrupted: signingSecretKey does not match signingPublicKeyB64";

function openIdentity(own: StoredKey, signing: StoredKey, createdAt: number): Identity {
  const { publicKey } = own.key;
  const { publicKey: signingPublicKey } = signing.key;
  return {
    orvelId: deriveOrvelId(publicKey),
    publicKey,
    publicKeyB64: toB64(publicKey),
    secretKey: own.key,
    signingPublicKey,
    signingPublicKeyB64: toB64(signingPublicKey),
    signingSecretKey: signing.key,
    secretKeyStored: own.stored,
    signingSecretKeyStored: signing.stored,
    createdAt,
  };
}

const stored = ({ key, blob }: { key: VaultKey; blob: Uint8Array }): StoredKey => ({
  key,
  stored: toStored(blob),
});

/** Releases `key` again when the next step fails. */
function keeping<T>(key: VaultKey, next: () => T): T {
  try {
    return next();
  } catch (error) {
    vault.release(key);
    throw error;
  }
}

/** The slot must be unlocked, here and below. */
export function createIdentity(slot = "self"): Identity {
  const own = vault.generateStored(slot, "x25519");
  const signing = keeping(own.key, () => stored(vault.deriveEd25519(own.key)));
  return openIdentity(own, signing, Date.now());
}

/** The second half is the public key. With a wrong one, signatures would give the secret away. */
function importSigningKey(slot: string, secret: Uint8Array) {
  const seed = secret.slice(0, nacl.sign.seedLength);
  const own = secret.length === nacl.sign.secretKeyLength ? nacl.sign.keyPair.fromSeed(seed) : null;
  seed.fill(0);
  const isWhole = !own || nacl.verify(own.secretKey, secret);
  own?.secretKey.fill(0);
  if (!isWhole) throw new Error(SIGNING_MISMATCH);
  return vault.import(slot, "ed25519", secret);
}

/** From raw secrets, which are wiped. Without a signing secret it is derived from the first. */
export function importIdentity(
  slot: string,
  secretKey: Uint8Array,
  signingSecretKey: Uint8Array | null | undefined,
  createdAt: number,
): Identity {
  try {
    const own = stored(vault.import(slot, "x25519", secretKey));
    const signing = keeping(own.key, () =>
      signingSecretKey ? importSigningKey(slot, signingSecretKey) : vault.deriveEd25519(own.key),
    );
    return openIdentity(own, stored(signing), createdAt);
  } finally {
    secretKey.fill(0);
    signingSecretKey?.fill(0);
  }
}

export function copyIdentity(identity: Identity, targetSlot: string): Identity {
  const { secretKey, signingSecretKey, createdAt } = identity;
  const own = stored(vault.copy(secretKey, targetSlot));
  const signing = keeping(own.key, () => stored(vault.copy(signingSecretKey, targetSlot)));
  return openIdentity(own, signing, createdAt);
}

/** Its keys are closed; what is stored of them stays. */
export function releaseIdentity({ secretKey, signingSecretKey }: Identity): void {
  vault.release(secretKey);
  vault.release(signingSecretKey);
}

export function moveIdentity(identity: Identity, targetSlot: string): Identity {
  if (identity.secretKey.slot === targetSlot) return identity;
  const moved = copyIdentity(identity, targetSlot);
  releaseIdentity(identity);
  return moved;
}

/** For backups and linked devices. The caller wipes both. */
export const exportIdentitySecrets = (
  identity: Identity,
): { secretKey: Uint8Array; signingSecretKey: Uint8Array } => ({
  secretKey: vault.exportSecret(identity.secretKey),
  signingSecretKey: vault.exportSecret(identity.signingSecretKey),
});

function needPublicKey(key: VaultKey, publicKeyB64: string, complaint: string): void {
  const expected = tryFromB64(publicKeyB64);
  if (!expected || !nacl.verify(key.publicKey, expected)) throw new Error(complaint);
}

function openSigningKey(slot: string, publicKeyB64: string, secret: StoredSecret): StoredKey {
  let signing: StoredKey;
  try {
    signing = vault.openStored(slot, "ed25519", secret);
  } catch (error) {
    throw isVaultStored(secret) ? error : new Error(SIGNING_MISMATCH);
  }
  keeping(signing.key, () => needPublicKey(signing.key, publicKeyB64, SIGNING_MISMATCH));
  return signing;
}

/**
 * The stored secrets of the result may differ from those read (sealed now, or derived): persist
 * it again then.
 */
export function identityFromStored(record: StoredIdentity, slot = "self"): Identity {
  const { publicKeyB64, secretKeyStored, createdAt } = record;
  const { signingPublicKeyB64, signingSecretKeyStored } = record;
  const own = vault.openStored(slot, "x25519", secretKeyStored);
  return keeping(own.key, () => {
    needPublicKey(own.key, publicKeyB64, SECRET_MISMATCH);
    const signing =
      signingPublicKeyB64 && signingSecretKeyStored
        ? openSigningKey(slot, signingPublicKeyB64, signingSecretKeyStored)
        : stored(vault.deriveEd25519(own.key));
    return openIdentity(own, signing, createdAt);
  });
}

interface DecoyKeys {
  orvelId: string;
  publicKeyB64: string;
  secretKeyB64: string;
  signingPublicKeyB64: string;
  signingSecretKeyB64: string;
}

/** Throw-away keys outside the vault. The signing pair is the one the vault would derive. */
export function randomDecoyKeys(): DecoyKeys {
  const own = nacl.box.keyPair();
  const signing = nacl.sign.keyPair.fromSeed(own.secretKey);
  return {
    orvelId: deriveOrvelId(own.publicKey),
    publicKeyB64: toB64(own.publicKey),
    secretKeyB64: toB64(own.secretKey),
    signingPublicKeyB64: toB64(signing.publicKey),
    signingSecretKeyB64: toB64(signing.secretKey),
  };
}
