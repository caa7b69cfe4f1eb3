import {
  activeDuressHash,
  readUsablePanicConfig,
  updatePanicConfig,
} from "@/store/lock/panicConfig";
import { DURESS_PIN_SALT, verifyPinWithSalt } from "@/store/lock/pin";
import { setShownPin } from "@/store/lock/shownPin";
import { isDuress } from "@/store/shownData";

/**
 * Stores a new PIN. Gives the text that says why not. The decoy's PIN can't be the user's own as well:
 * it would open nothing but the decoy.
 */
export async function choosePin(pin: string): Promise<string | null> {
  if (!isDuress()) {
    try {
      const config = await readUsablePanicConfig();
      const { pinHash } = config;
      if (pinHash && (await verifyPinWithSalt(pin, DURESS_PIN_SALT, pinHash))) {
        if (activeDuressHash(config)) return "lockConfig.sameAsDecoy";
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
