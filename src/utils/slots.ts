/** What the files and secure-store items of a profile slot are called. "self" is the first slot. */

export const slotItem = (slot: string, name: string): string =>
  slot === "self" ? `orvel.${name}` : `orvel.${slot}.${name}`;

/** For the items that have the slot behind their name. */
export const itemOfSlot = (name: string, slot: string): string =>
  slot === "self" ? `orvel.${name}` : `orvel.${name}.${slot}`;

export const secretKeySlot = (slot: string): string => slotItem(slot, "secretKey.b64");
export const signSecretKeySlot = (slot: string): string => slotItem(slot, "signSecretKey.b64");
export const dbEncKeySlot = (slot: string): string => slotItem(slot, "dbEncKey.b64");
/** One of these three, of any slot. */
export const isProfileKey = (item: string): boolean =>
  /^orvel\.(.+\.)?(secretKey|signSecretKey|dbEncKey)\.b64$/.test(item);

export const databaseFileOf = (slot: string): string =>
  slot === "self" ? "corvane.db" : `corvane_${slot}.db`;

/** The slot whose database has this name; null for any other file. */
export const slotOfDatabaseFile = (fileName: string): string | null =>
  fileName === "corvane.db" ? "self" : (/^corvane_(.+)\.db$/.exec(fileName)?.[1] ?? null);

/** The slot of the first profile, "self" while there is no list. */
export const primarySlotOf = (slots: readonly string[] | null | undefined): string =>
  slots?.[0] ?? "self";

/** Names the profile that is in use; the first one's slot is "self" while it is missing. */
export const ACTIVE_SLOT_ITEM = "orvel.activeSlotId";

/** Lists slots whose profile is being deleted. They go once the list of profiles has lost them. */
export const SLOTS_TO_ERASE = "orvel.slotsToErase";

let activeSlot = "self";
let isTold = false;

export const getActiveDbSlot = (): string => activeSlot;
/** Until then the active slot is just the first one. */
export const isActiveSlotTold = (): boolean => isTold;

/** Only for the database core, which also changes the connection. */
export function markActiveSlot(slot: string): void {
  activeSlot = slot;
  isTold = true;
}
