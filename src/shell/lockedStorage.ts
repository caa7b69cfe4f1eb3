import {
  deleteIdentitySlot,
  getActiveDbSlot,
  getDbFatalError,
  restartDb,
  SLOTS_TO_ERASE,
  slotsWithDatabase,
  waitForDbReady,
} from "@/db/local";
import { forgetHomeRelay } from "@/net/homeRelay";
import { readStoredList } from "@/platform/secureStore/storedList";
import { slotIsUsable } from "@/store/deleteProfiles";
import { useIdentity } from "@/store/identity";
import { readSlots, type Slots, updateSlots } from "@/store/identity/slots";
import { isText } from "@/utils/json";

/** Once the database has been restarted. */
async function opensNow(): Promise<boolean> {
  await waitForDbReady();
  if (getDbFatalError()) return false;
  await useIdentity.getState().hydrate();
  return true;
}

/** The key store may have lost the list of profiles along with the key, but not what else they have. */
async function findUnlisted(known: Slots): Promise<string[]> {
  const erased = await readStoredList(SLOTS_TO_ERASE, isText);
  const found: string[] = [];
  for (const slot of await slotsWithDatabase()) {
    const isKnown = known.includes(slot) || erased.includes(slot);
    if (!isKnown && (await slotIsUsable(slot))) found.push(slot);
  }
  return found;
}

/**
 * For a database that its key doesn't open. Nothing is deleted if it opens after all; else only the
 * profile that can't be read, as long as there are others. True when the storage can be used now.
 */
export async function startOver(): Promise<boolean> {
  restartDb();
  if (await opensNow()) return true;
  const locked = getActiveDbSlot();
  const listed = await readSlots();
  const unlisted = await findUnlisted([...listed, locked]);
  if (unlisted.length > 0) await updateSlots((slots) => [...new Set([...slots, ...unlisted])]);
  if ([...listed, ...unlisted].some((slot) => slot !== locked)) {
    await deleteIdentitySlot(locked);
    await forgetHomeRelay(locked);
    restartDb();
  } else {
    await useIdentity.getState().reset(); // restarts it, too
  }
  return opensNow();
}
