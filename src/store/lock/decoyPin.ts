import { nameOwn } from "@/db/decoyData/lastOpened";
import { type PanicConfig, updatePanicConfig } from "./panicConfig";
import { DURESS_PIN_SALT, getStoredPinLength, hashPinWithSalt } from "./pin";

/** From now on this PIN opens the decoy. Fails when it can't be stored. */
export async function chooseDecoyPin(pin: string): Promise<void> {
  const pinHash = await hashPinWithSalt(pin, DURESS_PIN_SALT);
  await nameOwn().catch(() => {}); // the next opening with the own PIN tries again
  await updatePanicConfig({ pinHash, pinLength: pin.length, duressPin: true });
}

/**
 * Whether the decoy's last PIN may be switched on again. Earlier versions took four digits: a longer own
 * PIN may begin with them, which its hash doesn't tell, and the lock would never read the rest.
 */
export async function mayComeBack({ pinHash, pinLength = 4 }: PanicConfig): Promise<boolean> {
  if (!pinHash) return false;
  return pinLength > 4 || (await getStoredPinLength().catch(() => null)) === 4;
}
