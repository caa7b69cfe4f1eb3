/*
 * Turns an Ed25519 public key into its did:key text and back, and keeps one record per profile in
 * the secure store. `getOrCreateDID` looks there first and derives only when no usable record is
 * found; `clearDID` makes it derive anew.
 */
import { base58 } from "@scure/base";
import { setIdItem } from "@/platform/secureStore/idItems";
import { isDuressMode } from "@/runtime/profileGuard";
import { concatBytes } from "@/utils/encoding";
import { parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";

/** did:key identifiers of signing keys. They are shown on this phone and never sent. */

const PREFIX = "did:key:z"; // "z" says base58btc
/**
 * The codec number 0xed as a varint: seven bits go in each byte, so it takes two, 0xed and 0x01.
 */
const ED25519_CODEC = Uint8Array.of(0xed, 0x01);
const KEY_BYTES = 32;

export interface DidRecord {
  did: string;
  /** The Orvel ID of the profile. */
  profileId: string;
  derivedAt: number;
}

const itemOf = (profileId: string): string => `orvel.did.v1.${profileId}`;

export function deriveDIDFromPublicKey(publicKey: Uint8Array): string {
  if (publicKey.length !== KEY_BYTES) {
    throw new Error(`Ed25519 public key must be 32 bytes, got ${publicKey.length}`);
  }
  return PREFIX + base58.encode(concatBytes(ED25519_CODEC, publicKey));
}

export function publicKeyFromDID(did: string): Uint8Array {
  if (!did.startsWith(PREFIX)) throw new Error("DID must start with did:key:z");
  const decoded = base58.decode(did.slice(PREFIX.length));
  // Input that is too short is refused here as well, since a missing byte is undefined and equals
  // neither.
  if (ED25519_CODEC.some((byte, i) => decoded[i] !== byte)) {
    throw new Error("DID key is not an Ed25519 key (expected multicodec prefix 0xed01)");
  }
  const key = decoded.slice(ED25519_CODEC.length);
  if (key.length !== KEY_BYTES) {
    throw new Error(`Ed25519 did:key must carry 32 key bytes, got ${key.length}`);
  }
  // Encoding the key again must give the same text, so that no key has two accepted identifiers.
  if (deriveDIDFromPublicKey(key) !== did) {
    throw new Error("DID is not the canonical did:key encoding of its key");
  }
  return key;
}

async function getDID(profileId: string): Promise<DidRecord | null> {
  const record = parseRecord(await ss.get(itemOf(profileId))) as DidRecord | null;
  return record?.did && record.profileId === profileId ? record : null;
}

export async function getOrCreateDID(
  profileId: string,
  signingPublicKey: Uint8Array,
): Promise<DidRecord> {
  const stored = await getDID(profileId);
  // The key passed in isn't compared with the stored record. After a change of key, the old
  // identifier stays until `clearDID`.
  if (stored) return stored;
  const did = deriveDIDFromPublicKey(signingPublicKey);
  const record: DidRecord = { did, profileId, derivedAt: Date.now() };
  // Under duress the record is only returned, and nothing is written.
  if (!isDuressMode()) await setIdItem(itemOf(profileId), JSON.stringify(record));
  return record;
}

export const clearDID = (profileId: string): Promise<void> => ss.delete(itemOf(profileId));
