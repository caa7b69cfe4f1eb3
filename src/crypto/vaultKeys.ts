import { ORVEL_ENOKEY, ORVEL_OK } from "@/platform/sodium/types";
import { utf8 } from "@/utils/encoding";

/** What a vault key is, and the rules that every operation of the vault shares. */

export const KEY_TYPES = {
  /** The identity's Diffie-Hellman and box key. */
  x25519: { code: 1, secretLength: 32, publicLength: 32 },
  /** The identity's signing key. */
  ed25519: { code: 2, secretLength: 64, publicLength: 32 },
  mlkem768: { code: 3, secretLength: 2400, publicLength: 1184 },
  secret32: { code: 4, secretLength: 32, publicLength: 0 },
  x25519prekey: { code: 5, secretLength: 32, publicLength: 32 },
} as const;

export type VaultKeyType = keyof typeof KEY_TYPES;

/** A record that names a key. Copying it copies the handle, not the key. */
export interface VaultKey {
  handle: Uint8Array;
  slot: string;
  type: VaultKeyType;
  /** Empty for `secret32`. */
  publicKey: Uint8Array;
}

/** A sealed blob is longer than its secret by this and the slot's name. */
const SEAL_OVERHEAD = 46;

export const newBlob = (slot: string, secretLength: number): Uint8Array =>
  new Uint8Array(SEAL_OVERHEAD + slot.length + secretLength);

export class VaultKeyUnavailableError extends Error {
  override name = "VaultKeyUnavailableError";
  constructor(operation: string) {
    super(`vault: ${operation}: key not available (profile locked or key released)`);
  }
}

export class VaultBlobRejectedError extends Error {
  override name = "VaultBlobRejectedError";
  constructor() {
    super("vault: blob rejected (another profile, or tampered)");
  }
}

export function needSlot(slot: string): void {
  if (!/^[A-Za-z0-9_.-]{1,64}$/.test(slot)) throw new Error("vault: bad slot name");
}

export function slotBytes(slot: string): Uint8Array {
  needSlot(slot);
  return utf8(slot);
}

export function check(code: number, label: string): void {
  if (code === ORVEL_ENOKEY) throw new VaultKeyUnavailableError(label);
  if (code !== ORVEL_OK) throw new Error(`vault: ${label} failed (${code})`);
}

/** A prekey does wherever an X25519 key is asked for. */
export function needType(key: VaultKey, required: VaultKeyType, label: string): void {
  const fits = key.type === required || (key.type === "x25519prekey" && required === "x25519");
  if (!fits) throw new Error(`vault: ${label} needs a ${required} key, got ${key.type}`);
}
