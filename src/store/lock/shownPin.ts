import { changeDecoy, decoyChange, isDecoyLast } from "@/db/decoyData";
import { isText } from "@/utils/json";
import { isDuress } from "../shownData";
import { resetAttempts } from "./attempts";
import { activeDuressHash, type PanicConfig, readUsablePanicConfig } from "./panicConfig";
import {
  DURESS_PIN_SALT,
  getStoredPinLength,
  hashPinWithSalt,
  hasStoredPIN,
  setPIN,
  verifyPIN,
  verifyPinWithSalt,
} from "./pin";

/**
 * The PIN of what is on screen. Whoever is let into the decoy can change only that one, and only until
 * the user's own profile is opened: the owner's PIN stays what it is.
 */

/** Among the decoy's changes. */
export const DECOY_PIN = "pin";

export async function decoyHashOf(config: PanicConfig): Promise<string | null> {
  const chosen = activeDuressHash(config);
  if (chosen === null) return null;
  try {
    const changed = (await isDecoyLast()) && (await decoyChange(DECOY_PIN));
    return isText(changed) ? changed : chosen;
  } catch {
    return chosen; // the owner gets in all the same
  }
}

export const hasShownPin = async (): Promise<boolean> => isDuress() || hasStoredPIN();

export async function setShownPin(pin: string): Promise<void> {
  if (!isDuress()) {
    await resetAttempts(); // of the last PIN: with them, one slip could erase everything
    return setPIN(pin);
  }
  // The lock would judge its first four digits, as the owner's, and never open with it.
  if ((await getStoredPinLength()) === 4) throw new Error("the lock takes four digits");
  await changeDecoy(DECOY_PIN, await hashPinWithSalt(pin, DURESS_PIN_SALT));
}

export async function isShownPin(pin: string): Promise<boolean> {
  if (!isDuress()) return verifyPIN(pin);
  const hash = await decoyHashOf(await readUsablePanicConfig());
  return hash !== null && verifyPinWithSalt(pin, DURESS_PIN_SALT, hash);
}
