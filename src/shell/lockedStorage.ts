import {
  deleteIdentitySlot,
  getActiveDbSlot,
  getDbFatalError,
  restartDb,
  waitForDbReady,
} from "@/db/local";
import { forgetHomeRelay } from "@/net/homeRelay";
import { useIdentity } from "@/store/identity";
import { readSlots } from "@/store/identity/slots";

/** Once the database has been restarted. */
async function opensNow(): Promise<boolean> {
  await waitForDbReady();
  if (getDbFatalError()) return false;
  await useIdentity.getState().hydrate();
  return true;
}

/**
 * For a database that its key doesn't open. Nothing is deleted if it opens after all; else only the
 * profile that can't be read, as long as there are others. True when the storage can be used now.
 */
export async function startOver(): Promise<boolean> {
  restartDb();
  if (await opensNow()) return true;
  const locked = getActiveDbSlot();
  const others = (await readSlots()).filter((slot) => slot !== locked);
  if (others.length > 0) {
    await deleteIdentitySlot(locked);
    await forgetHomeRelay(locked);
    restartDb();
  } else {
    await useIdentity.getState().reset(); // restarts it, too
  }
  return opensNow();
}
