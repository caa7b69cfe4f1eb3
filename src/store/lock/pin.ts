import { argon2id, nacl, sha256 } from "@/crypto/primitives";
import { fromB64, toB64, toHex, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";

/**
 * The PIN of the app lock, of which only a hash is kept. The decoy's is hashed the same way, and kept
 * with the panic settings.
 */

export const DURESS_PIN_SALT = "brumelost:zirco:k8:";
export type PinLength = 4 | 6;

const HASH_ITEM = "orvel.pin.hash";
const SALT_ITEM = "orvel.pin.salt.v2";
const LENGTH_ITEM = "orvel.pin.len.v1";
const OLD_LOCK_LABEL = "brumelost:tev:k8:";
const SALT_BYTES = 16;
const HASH_BYTES = 32;

/** By the first characters of a hash. Only the first form is still written. */
const DERIVATIONS = {
  "a4:": { t: 2, m: 19_456 },
  "a3:": { t: 1, m: 2_048 },
  "a2:": { t: 3, m: 47_104 },
} as const;
type Form = keyof typeof DERIVATIONS;
const WRITTEN_FORM: Form = "a4:";

const formOf = (hash: string): Form | null => {
  const prefix = hash.slice(0, 3);
  return prefix in DERIVATIONS ? (prefix as Form) : null;
};

async function derive(pin: string, salt: Uint8Array, form: Form): Promise<string> {
  const options = { ...DERIVATIONS[form], p: 1, dkLen: HASH_BYTES };
  return form + toB64(await argon2id(utf8(pin), salt, options));
}

/** Takes equally long wherever they differ. */
function isSameText(a: string, b: string): boolean {
  if (a.length !== b.length) return false;
  let difference = 0;
  for (let i = 0; i < a.length; i++) difference |= a.charCodeAt(i) ^ b.charCodeAt(i);
  return difference === 0;
}

const isOldHash = (pin: string, label: string, hash: string): boolean =>
  isSameText(toHex(sha256(utf8(label + pin))), hash.toLowerCase());

export const hashPinWithSalt = (pin: string, salt: string): Promise<string> =>
  derive(pin, utf8(salt), WRITTEN_FORM);

export async function verifyPinWithSalt(pin: string, salt: string, hash: string): Promise<boolean> {
  const form = formOf(hash);
  if (!form) return isOldHash(pin, salt, hash);
  return isSameText(await derive(pin, utf8(salt), form), hash);
}

const readSalt = async (): Promise<Uint8Array | null> => {
  const stored = await ss.get(SALT_ITEM);
  return stored ? fromB64(stored) : null;
};

async function readOrMakeSalt(): Promise<Uint8Array> {
  const stored = await readSalt();
  if (stored) return stored;
  const salt = nacl.randomBytes(SALT_BYTES);
  await ss.set(SALT_ITEM, toB64(salt));
  return salt;
}

const isPinLength = (length: number): length is PinLength => length === 4 || length === 6;

/** Killed anywhere on the way, the old PIN or the new one opens the app. */
export function setPIN(pin: string): Promise<void> {
  const { length } = pin;
  if (!isPinLength(length)) {
    const message = `unsupported PIN length: ${length} (must be 4 or 6)`;
    return Promise.reject(new Error(message));
  }
  return inTurn(locks.item(HASH_ITEM), async () => {
    const hash = await derive(pin, await readOrMakeSalt(), WRITTEN_FORM);
    // The old length would have the new PIN judged after too few digits.
    await ss.delete(LENGTH_ITEM);
    await ss.set(HASH_ITEM, hash);
    await setStoredPinLength(length);
  });
}

export const setStoredPinLength = (length: PinLength): Promise<void> =>
  ss.set(LENGTH_ITEM, String(length));

export async function getStoredPinLength(): Promise<PinLength | null> {
  const stored = await ss.get(LENGTH_ITEM);
  if (stored === "4") return 4;
  return stored === "6" ? 6 : null;
}

/** Fails when it can't be told, as when the salt doesn't read: then the PIN isn't a wrong one. */
export async function verifyPIN(pin: string): Promise<boolean> {
  const hash = await ss.get(HASH_ITEM);
  if (!hash) return false;
  const form = formOf(hash);
  if (!form) return upgradeIf(isOldHash(pin, OLD_LOCK_LABEL, hash), pin);
  const salt = await readSalt();
  if (!salt) throw new Error("the salt of the PIN can't be read");
  const isRight = isSameText(await derive(pin, salt, form), hash);
  return form === WRITTEN_FORM ? isRight : upgradeIf(isRight, pin);
}

async function upgradeIf(isRight: boolean, pin: string): Promise<boolean> {
  if (isRight) await setPIN(pin).catch(() => {}); // the next unlocking tries again
  return isRight;
}

export const hasStoredPIN = async (): Promise<boolean> => Boolean(await ss.get(HASH_ITEM));

/** The app lock must be off by then: without a PIN nobody would get in. */
export const clearPIN = (): Promise<void> =>
  inTurn(locks.item(HASH_ITEM), async () => {
    for (const item of [HASH_ITEM, SALT_ITEM, LENGTH_ITEM]) await ss.delete(item);
  });
