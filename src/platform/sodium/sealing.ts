import sodium from "libsodium-wrappers-sumo";
import { concatBytes, equalBytes, fromB64, toB64, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { secureStore } from "../secureStore";
import { releaseSecrets } from "./keyMemory";
import { randomBytes } from "./random";

/**
 * Sealed blobs: magic 3, type 1, version 1, slot length 1, slot, nonce 24, ciphertext with a tag
 * of 16. Everything before the nonce is authenticated, so a blob opens only in its own slot, as
 * its own type, and unchanged.
 */
const MAGIC = [0x4f, 0x56, 0x4b];
const VERSION = 1;
const NONCE_LEN = 24;
const TAG_LEN = 16;
const SEALING_KEY_LEN = 32;

/** A blob is longer than its secret by this and the slot's name. */
export const SEAL_OVERHEAD = 46;

interface Profile {
  readonly key: Uint8Array;
  readonly name: Uint8Array;
}

const unlocked = new Map<string, Profile>();
const itemName = (slot: string) => `orvel.vaultKey.${slot}`;

/** Sealing and opening need this; answer `ORVEL_ENOKEY` otherwise. */
export const isUnlocked = (slot: string): boolean => unlocked.has(slot);

function headerOf(typeCode: number, { name }: Profile): Uint8Array {
  return concatBytes(Uint8Array.from([...MAGIC, typeCode, VERSION, name.length]), name);
}

/** The slot must be unlocked. */
export function sealForSlot(slot: string, typeCode: number, secret: Uint8Array): Uint8Array {
  const profile = unlocked.get(slot);
  if (!profile) throw new Error("the profile is locked");
  const header = headerOf(typeCode, profile);
  const nonce = randomBytes(NONCE_LEN);
  const { key } = profile;
  const box = sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(secret, header, null, nonce, key);
  return concatBytes(header, nonce, box);
}

/** Null: locked, of another slot or type, or altered. The caller wipes what it gets. */
export function openForSlot(slot: string, typeCode: number, blob: Uint8Array): Uint8Array | null {
  const profile = unlocked.get(slot);
  if (!profile) return null;
  const header = headerOf(typeCode, profile);
  const nonceEnd = header.length + NONCE_LEN;
  if (blob.length < nonceEnd + TAG_LEN) return null;
  if (!equalBytes(blob.subarray(0, header.length), header)) return null;
  try {
    return sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(
      null,
      blob.subarray(nonceEnd),
      header,
      blob.subarray(header.length, nonceEnd),
      profile.key,
    );
  } catch {
    return null;
  }
}

/** The slot's sealing key is made when it is unlocked for the first time. */
export const unlockSlot = (slot: string): Promise<void> =>
  inTurn(locks.vault(slot), async () => {
    if (unlocked.has(slot)) return;
    const stored = await secureStore.getItem(itemName(slot));
    const key = stored === null ? randomBytes(SEALING_KEY_LEN) : fromB64(stored);
    if (key.length !== SEALING_KEY_LEN) throw new Error("the sealing key is damaged");
    if (stored === null) await secureStore.setItem(itemName(slot), toB64(key));
    unlocked.set(slot, { key, name: utf8(slot) });
  });

/** Its keys are gone from memory, too. */
export function lockSlot(slot: string): void {
  releaseSecrets(slot);
  unlocked.get(slot)?.key.fill(0);
  unlocked.delete(slot);
}

export function lockAllSlots(): void {
  for (const slot of [...unlocked.keys()]) lockSlot(slot);
}

/** Nothing that was sealed in the slot opens again. */
export function destroySlot(slot: string): Promise<void> {
  lockSlot(slot);
  return inTurn(locks.vault(slot), async () => {
    lockSlot(slot); // an unlocking that was on its way has ended by now
    await secureStore.deleteItem(itemName(slot));
  });
}
