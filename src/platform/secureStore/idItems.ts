import { inTurn } from "@/utils/inTurn";
import { isItemName } from "@/utils/itemName";
import { isRecord, isText, parseRecord } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";
import { getActiveDbSlot } from "@/utils/slots";

/**
 * Secure-store items whose names hold an id: a contact's, a group's, a channel's or the profile's own.
 * The store can't tell which items it has, and a damaged database can't tell the ids. So one item
 * lists the names, for each profile that needs them, and a name stands there before its item is
 * written: `noteIdItems`, or `setIdItem` for both.
 */

export const ID_ITEMS_LIST = "orvel.idItems.v1";

/** Stands for a profile where all of them share an item. */
export const ALL_PROFILES = "*";

interface NameLists {
  names: Record<string, readonly string[]>;
  /** Profiles that need no more search for what an earlier version wrote. */
  searched: readonly string[];
}

type RemoveItems = (names: readonly string[]) => Promise<void>;

/** As they are stored; null until they have been read. */
let lists: NameLists | null = null;

const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isText) : []);

async function readLists(): Promise<NameLists> {
  if (lists) return lists;
  const { names, searched } = parseRecord(await ss.get(ID_ITEMS_LIST)) ?? {};
  const entries = Object.entries(isRecord(names) ? names : {});
  lists = {
    names: Object.fromEntries(entries.map(([slot, listed]) => [slot, textsOf(listed)])),
    searched: textsOf(searched),
  };
  return lists;
}

async function storeLists(changed: NameLists): Promise<void> {
  await ss.set(ID_ITEMS_LIST, JSON.stringify(changed));
  lists = changed;
}

const changeLists = (change: (before: NameLists) => NameLists): Promise<void> =>
  inTurn(locks.idItems, async () => {
    const before = await readLists();
    const changed = change(before);
    if (changed !== before) await storeLists(changed);
  });

/** The very lists that are given when they have all the names. */
function withNames(before: NameLists, slot: string, names: readonly string[]): NameLists {
  const listed = before.names[slot] ?? [];
  const added = names.filter((name) => !listed.includes(name));
  if (added.length === 0) return before;
  return { ...before, names: { ...before.names, [slot]: [...listed, ...added] } };
}

/** Costs next to nothing for names that stand there already. */
export async function noteIdItems(
  names: readonly string[],
  slot: string = getActiveDbSlot(),
): Promise<void> {
  if (lists && withNames(lists, slot, names) === lists) return;
  if (!names.every(isItemName)) throw new Error("not the name of an item");
  await changeLists((before) => withNames(before, slot, names));
}

export async function setIdItem(name: string, value: string, slot?: string): Promise<void> {
  await noteIdItems([name], slot);
  await ss.set(name, value);
}

/** What another profile has stored, this one needs too from now on. */
export async function getIdItem(name: string): Promise<string | null> {
  const slot = getActiveDbSlot();
  const value = await ss.get(name);
  if (value !== null) void noteIdItems([name], slot).catch(() => {});
  return value;
}

/** `find` gives the names that an earlier version may have written for the profile. */
export async function noteOlderItems(slot: string, find: () => Promise<string[]>): Promise<void> {
  if ((await readLists()).searched.includes(slot)) return;
  const found = (await find()).filter(isItemName);
  await changeLists((before) => ({
    ...withNames(before, slot, found),
    searched: [...new Set([...before.searched, slot])],
  }));
}

/** Of one profile, which is deleted: what another one needs stays. */
export const removeIdItemsOf = (slot: string, remove: RemoveItems): Promise<void> =>
  inTurn(locks.idItems, async () => {
    const { names, searched } = await readLists();
    const { [slot]: listed = [], ...others } = names;
    const needed = new Set(Object.values(others).flat());
    await remove(listed.filter((name) => !needed.has(name)));
    await storeLists({ names: others, searched: searched.filter((other) => other !== slot) });
  });

/** Names profiles that nothing else may tell any more. */
export const slotsWithIdItems = async (): Promise<string[]> =>
  Object.keys((await readLists()).names).filter((slot) => slot !== ALL_PROFILES);

/** Of all profiles. The list stays, and also in memory, for another try. */
export async function removeAllIdItems(remove: RemoveItems): Promise<void> {
  const { names } = await readLists();
  await remove([...new Set(Object.values(names).flat())]);
}

/** To be called when the list and everything on it has been deleted. */
export function forgetIdItems(): void {
  lists = null;
}
