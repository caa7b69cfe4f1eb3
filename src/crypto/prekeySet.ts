/*
 * Makes the prekeys of an identity, or rebuilds them from stored secrets, and signs them. Both
 * ways run each key through `closed`, which releases it in the vault and keeps its public bytes
 * and stored secret, then through `signedBy` or `withOneTimeKeys` into a `PreKeySet`. A set thus
 * holds no open keys, but its stored secrets must not be published with it; `publicPart` gives the
 * form without them.
 */
import { toB64 } from "@/utils/encoding";
import type { Identity } from "./identity";
import { OPK_COUNT } from "./prekeyIds";
import { type StoredKey, type StoredSecret, type VaultKeyType, vault } from "./vault";
import type { PublicPreKey, SignedPublicPreKey } from "./x3dh";

export interface SignedPreKey extends SignedPublicPreKey {
  secretStored: StoredSecret;
}

/** What an identity publishes, with the secrets that stay here. */
export interface PreKeySet {
  signedPreKey: SignedPreKey;
  /** By ascending id. */
  oneTimePreKeys: PublicPreKey[];
  /**
   * Has the same ids as `oneTimePreKeys`; whoever drops the one must drop the other.
   */
  opkSecrets: Map<number, StoredSecret>;
  pqSignedPreKey: SignedPreKey;
}

/**
 * Names its fields one by one, so that the stored secret, or a field added later, doesn't slip
 * into what is published.
 */
export const publicPart = ({
  keyId,
  publicKeyB64,
  signatureB64,
}: SignedPreKey): SignedPublicPreKey => ({ keyId, publicKeyB64, signatureB64 });

/** An error that says in which step it arose. */
export function taggedError(tag: string, thrown: unknown): Error {
  // The original error stays reachable as the cause.
  return thrown instanceof Error
    ? new Error(`[${tag}] ${thrown.name}: ${thrown.message}`, { cause: thrown })
    : new Error(`[${tag}] non-Error throw: ${String(thrown)}`);
}

interface ClosedKey {
  publicKey: Uint8Array;
  stored: StoredSecret;
}

/** Nobody needs the key open before a message arrives for it. */
function closed({ key, stored }: StoredKey): ClosedKey {
  // The public key is read after the release, so it has to outlast it.
  vault.release(key);
  return { publicKey: key.publicKey, stored };
}

function generateKey(slot: string, type: VaultKeyType): ClosedKey {
  try {
    return closed(vault.generateStored(slot, type));
  } catch (error) {
    throw taggedError(type === "mlkem768" ? "ml_kem768.keygen" : "prekey keygen", error);
  }
}

/**
 * Signs the raw public key, not its base64 text.
 */
const signedBy = (identity: Identity, keyId: number, key: ClosedKey): SignedPreKey => ({
  keyId,
  publicKeyB64: toB64(key.publicKey),
  signatureB64: toB64(vault.sign(identity.signingSecretKey, key.publicKey)),
  secretStored: key.stored,
});

export const generatePqPreKey = (identity: Identity, keyId: number): SignedPreKey =>
  signedBy(identity, keyId, generateKey(identity.secretKey.slot, "mlkem768"));

/**
 * Keeps the order of `keys`, so callers must pass them by ascending id.
 */
function withOneTimeKeys(
  signed: Pick<PreKeySet, "signedPreKey" | "pqSignedPreKey">,
  keys: readonly (readonly [number, ClosedKey])[],
): PreKeySet {
  return {
    ...signed,
    oneTimePreKeys: keys.map(([keyId, key]) => ({ keyId, publicKeyB64: toB64(key.publicKey) })),
    opkSecrets: new Map(keys.map(([keyId, key]) => [keyId, key.stored])),
  };
}

/**
 * With a first id of 101 and a count of 100, the one-time keys get the ids 101 to 200. A failure
 * at any key throws, and no partial set is returned.
 */
export function generatePreKeys(
  identity: Identity,
  firstOneTimeId = 1,
  count = OPK_COUNT,
  spkId = 1,
  pqSpkId = 1,
): PreKeySet {
  const { slot } = identity.secretKey;
  const signedPreKey = signedBy(identity, spkId, generateKey(slot, "x25519prekey"));
  const pqSignedPreKey = generatePqPreKey(identity, pqSpkId);
  const oneTimeKeys = Array.from(
    { length: count },
    (_, i) => [firstOneTimeId + i, generateKey(slot, "x25519prekey")] as const,
  );
  return withOneTimeKeys({ signedPreKey, pqSignedPreKey }, oneTimeKeys);
}

/** Secrets from before the vault come back in their sealed form. */
export function reconstructPreKeySetFromSecrets(
  identity: Identity,
  spkId: number,
  spkStored: StoredSecret,
  opkSecrets: ReadonlyMap<number, StoredSecret>,
  pqSpkId: number,
  pqSpkStored: StoredSecret,
): PreKeySet {
  const { slot } = identity.secretKey;
  const open = (type: VaultKeyType, stored: StoredSecret) =>
    closed(vault.openStored(slot, type, stored));
  const signedPreKey = signedBy(identity, spkId, open("x25519prekey", spkStored));
  const pqSignedPreKey = signedBy(identity, pqSpkId, open("mlkem768", pqSpkStored));
  // A Map iterates in the order of insertion, which needn't be that of the ids. The comparison is
  // numeric, as the default sort would put 10 before 9.
  const oneTimeKeys = [...opkSecrets]
    .sort(([a], [b]) => a - b)
    .map(([keyId, stored]) => [keyId, open("x25519prekey", stored)] as const);
  return withOneTimeKeys({ signedPreKey, pqSignedPreKey }, oneTimeKeys);
}

/** In base64. */
export const publicKeyOf = (slot: string, stored: StoredSecret): string =>
  toB64(closed(vault.openStored(slot, "x25519prekey", stored)).publicKey);

/** The raw secret of a signed prekey, for another device of the same user. */
export function exportSpkForLinkedDevice(slot: string, stored: StoredSecret): string {
  // Opened without `closed`, because the key must stay open until its secret is exported.
  const { key } = vault.openStored(slot, "x25519prekey", stored);
  try {
    const secret = vault.exportSecret(key);
    try {
      return toB64(secret);
    } finally {
      // Wipes the raw bytes once they are encoded, or if encoding fails. The outer block releases
      // the key even when the export itself throws.
      secret.fill(0);
    }
  } finally {
    vault.release(key);
  }
}
