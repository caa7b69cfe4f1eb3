import { readAgain } from "@/platform/time/readAgain";
import { readUsablePanicConfig } from "./panicConfig";
import { DURESS_PIN_SALT, verifyPIN, verifyPinWithSalt } from "./pin";
import { decoyHashOf } from "./shownPin";

type PinVerdict = "real" | "decoy" | "wrong";

/** Of no PIN: what isn't there takes as long to compare. */
const NO_HASH = `a4:${"A".repeat(43)}=`;

/** Fails when something can't be read: then the PIN isn't a wrong one. */
export async function judgePin(pin: string): Promise<PinVerdict> {
  const config = await readAgain(readUsablePanicConfig);
  const isReal = await readAgain(() => verifyPIN(pin));
  const decoyHash = (await decoyHashOf(config)) ?? NO_HASH;
  const isDecoy = await verifyPinWithSalt(pin, DURESS_PIN_SALT, decoyHash);
  if (isReal) return "real";
  return isDecoy ? "decoy" : "wrong";
}

/** Earlier versions took four digits for the decoy as well, some without noting how many. */
export async function isShortDecoyPin(pin: string): Promise<boolean> {
  const config = await readUsablePanicConfig();
  const hash = await decoyHashOf(config);
  const { pinLength = 4 } = config;
  return pinLength === 4 && hash !== null && verifyPinWithSalt(pin, DURESS_PIN_SALT, hash);
}
