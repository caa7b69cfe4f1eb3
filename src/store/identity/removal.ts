import {
  deleteIdentitySlot,
  getActiveDbSlot,
  releaseMedia,
  SLOTS_TO_ERASE,
  takeOverMedia,
} from "@/db/local";
import { readStoredList } from "@/platform/secureStore/storedList";
import { inTurn } from "@/utils/inTurn";
import { isText } from "@/utils/json";
import { locks } from "@/utils/locks";
import { updateProfileEntries } from "./profileEntries";
import { changeErasures, readSlots, type Slots, updateSlots } from "./slots";

/**
 * The deletion of profiles from this phone. They are noted before the list of profiles loses them, and
 * erased after that. Wherever the phone dies, each one is whole, or the next start erases it.
 */

const without = (slots: Slots, others: Slots): Slots =>
  slots.filter((slot) => !others.includes(slot));

/** Gives the profiles that stay. When it fails, all do. Nothing is erased yet. */
export const unlistSlots = (removed: Slots, first?: string): Promise<Slots> =>
  inTurn(locks.newProfile, async () => {
    await changeErasures((noted) => [...without(noted, removed), ...removed]);
    let before: Slots = [];
    try {
      return await updateSlots((slots) => {
        before = slots;
        const kept = without(slots, removed);
        return first && kept.includes(first) ? [first, ...without(kept, [first])] : kept;
      });
    } catch (error) {
      // A write that was given up can still land, and the next start would believe it.
      if (before.length > 0) await updateSlots(() => [...before]).catch(() => {});
      await changeErasures((noted) => without(noted, removed)).catch(() => {});
      throw error;
    }
  });

async function erase(slot: string): Promise<boolean> {
  const media = await takeOverMedia(slot).catch(() => []);
  if (!(await deleteIdentitySlot(slot))) return false;
  await releaseMedia(media).catch(() => {}); // else they go a little later
  await updateProfileEntries((entries) =>
    entries.some(({ slotId }) => slotId === slot)
      ? entries.filter(({ slotId }) => slotId !== slot)
      : entries,
  );
  return true;
}

/** What is noted and no profile any more. False when something is left for the next start. */
export const eraseUnlistedSlots = (): Promise<boolean> =>
  inTurn(locks.newProfile, async () => {
    const noted = await readStoredList(SLOTS_TO_ERASE, isText);
    if (noted.length === 0) return true;
    const slots = await readSlots();
    const settled: string[] = [];
    for (const slot of noted) {
      if (slots.includes(slot)) settled.push(slot);
      else if (slot !== getActiveDbSlot() && (await erase(slot).catch(() => false))) {
        settled.push(slot);
      }
    }
    await changeErasures((before) => without(before, settled));
    return settled.length === noted.length;
  });
