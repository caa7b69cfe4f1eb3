import {
  ACTIVE_SLOT_ITEM,
  deleteIdentitySlot,
  SLOTS_TO_ERASE,
  slotsWithDatabase,
} from "@/db/local";
import {
  readStoredList,
  updateStoredList,
  withEntry,
  withoutEntry,
} from "@/platform/secureStore/storedList";
import { inTurn } from "@/utils/inTurn";
import { isText } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";

/** The phone's profile slots. The first one is the primary slot, "self" while there is no list. */

const SLOTS_ITEM = "orvel.slotsList";

export type Slots = readonly string[];

const orFirst = (slots: Slots): Slots => (slots.length > 0 ? slots : ["self"]);

export const readSlots = async (): Promise<Slots> =>
  orFirst(await readStoredList(SLOTS_ITEM, isText));

export const updateSlots = (change: (slots: Slots) => Slots | Promise<Slots>): Promise<Slots> =>
  updateStoredList(SLOTS_ITEM, isText, (stored) => change(orFirst(stored)));

export const readActiveSlot = async (): Promise<string> =>
  (await ss.get(ACTIVE_SLOT_ITEM)) || "self";
export const saveActiveSlot = (slot: string): Promise<void> => ss.set(ACTIVE_SLOT_ITEM, slot);

/** Of slots whose profile isn't listed and has to be erased: the next start sees to it. */
export const changeErasures = (change: (noted: Slots) => Slots): Promise<Slots> =>
  updateStoredList(SLOTS_TO_ERASE, isText, (before) => {
    const after = change(before);
    return after.length > 0 ? after : null;
  });

/**
 * `choose` gets the names that are taken. `fill` stores everything that belongs to a new slot before it
 * is listed. A failure leaves nothing of it behind. A slot that exists stays as it is.
 */
export const addSlot = (
  choose: (slots: Slots) => string,
  fill: (slot: string) => Promise<void>,
): Promise<{ slot: string; slots: Slots }> =>
  inTurn(locks.newProfile, async () => {
    let slot = "";
    let isNew = false;
    try {
      const beingErased = await readStoredList(SLOTS_TO_ERASE, isText);
      const withData = await slotsWithDatabase(); // also where the list was lost
      const slots = await updateSlots(async (before) => {
        slot = choose([...before, ...beingErased, ...withData]);
        isNew = !before.includes(slot);
        if (isNew) {
          await changeErasures((noted) => withEntry(noted, slot)); // the phone may die before it is listed
          await fill(slot);
        }
        return withEntry(before, slot);
      });
      if (isNew) {
        await changeErasures((noted) => withoutEntry(noted, slot)).catch(() => {});
      }
      return { slot, slots };
    } catch (error) {
      if (isNew) {
        // A write that was given up can still land, and the next start would believe it.
        await updateSlots((slots) => slots.filter((one) => one !== slot)).catch(() => {});
        await deleteIdentitySlot(slot);
      }
      throw error;
    }
  });

/** "slot_" and the smallest number from 1 that is free. */
export function freeSlotName(slots: Slots): string {
  for (let number = 1; ; number++) {
    if (!slots.includes(`slot_${number}`)) return `slot_${number}`;
  }
}
