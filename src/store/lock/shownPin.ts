import { usePreferences } from "../preferences";
import { isDuress } from "../shownData";
import { activeDuressHash, type PanicConfig, readUsablePanicConfig } from "./panicConfig";
import {
  clearPIN,
  DURESS_PIN_SALT,
  hashPinWithSalt,
  hasStoredPIN,
  setPIN,
  verifyPIN,
  verifyPinWithSalt,
} from "./pin";

/**
 * The PIN of what is on screen. Whoever is let into the decoy can change and delete only that one, and
 * only until it is left: the owner's PIN stays what it is.
 */

/** What the decoy's PIN has become since the decoy was opened; undefined: nothing. */
let changed: string | null | undefined;

// The owner, once back, relies on the PIN that is stored.
usePreferences.subscribe(({ duressActive }) => {
  if (!duressActive) changed = undefined;
});

export const decoyHashOf = (config: PanicConfig): string | null =>
  changed === undefined ? activeDuressHash(config) : changed;

export const hasShownPin = async (): Promise<boolean> =>
  isDuress() ? changed !== null : hasStoredPIN();

export async function setShownPin(pin: string): Promise<void> {
  if (!isDuress()) return setPIN(pin);
  changed = await hashPinWithSalt(pin, DURESS_PIN_SALT);
}

export async function clearShownPin(): Promise<void> {
  if (!isDuress()) return clearPIN();
  changed = null;
}

export async function isShownPin(pin: string): Promise<boolean> {
  if (!isDuress()) return verifyPIN(pin);
  const hash = decoyHashOf(await readUsablePanicConfig());
  return hash !== null && verifyPinWithSalt(pin, DURESS_PIN_SALT, hash);
}
