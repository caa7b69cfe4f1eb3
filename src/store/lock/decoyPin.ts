import { nameOwn } from "@/db/decoyData/lastOpened";
import { updatePanicConfig } from "./panicConfig";
import { DURESS_PIN_SALT, hashPinWithSalt } from "./pin";

/** From now on this PIN opens the decoy. Fails when it can't be stored. */
export async function chooseDecoyPin(pin: string): Promise<void> {
  const pinHash = await hashPinWithSalt(pin, DURESS_PIN_SALT);
  await nameOwn().catch(() => {}); // the next opening with the own PIN tries again
  await updatePanicConfig({ pinHash, pinLength: pin.length, duressPin: true });
}
