import {
  activeDuressHash,
  readUsablePanicConfig,
  updatePanicConfig,
} from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, verifyPinWithSalt } from "@/store/lock/pin";
import { setShownPin } from "@/store/lock/shownPin";
import { isDuress } from "@/store/shownData";

/** Earlier versions took so many for the decoy, and the lock judges them before the others are typed. */
const SHORT_PIN_LENGTH = 4;

/** The text that says why this PIN would open nothing but the decoy. */
async function clashWithDecoy(pin: string, decoyHash: string): Promise<string | null> {
  const isDecoys = (digits: string) => verifyPinWithSalt(digits, DURESS_PIN_SALT, decoyHash);
  if (await isDecoys(pin)) return "lockConfig.sameAsDecoy";
  return (await isDecoys(pin.slice(0, SHORT_PIN_LENGTH))) ? "lockConfig.beginsAsDecoy" : null;
}

/** Stores a new PIN. Gives the text that says why not. */
export async function choosePin(pin: string): Promise<string | null> {
  if (!isDuress()) {
    try {
      const config = await readUsablePanicConfig();
      const clash = config.pinHash ? await clashWithDecoy(pin, config.pinHash) : null;
      if (clash) {
        if (activeDuressHash(config)) return clash;
        // It is switched off, and must not come back with these digits.
        await updatePanicConfig({ pinHash: undefined, pinLength: undefined });
      }
    } catch {
      return "lockConfig.decoyCheckFailed";
    }
  }
  return setShownPin(pin).then(
    () => null,
    () => "failures.unknown",
  );
}
