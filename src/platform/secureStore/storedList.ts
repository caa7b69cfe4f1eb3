import { inTurn } from "@/utils/inTurn";
import { isText, parseList } from "@/utils/json";
import { locks } from "@/utils/locks";
import { ss } from "@/utils/secureStore";

/**
 * Lists that are kept as one JSON item of the secure store. An item that isn't a list counts as
 * an empty one, and entries that don't pass `isEntry` are left out.
 */

type IsEntry<T> = (value: unknown) => value is T;

/** Fails when the store can't be read. */
export const readStoredList = async <T>(item: string, isEntry: IsEntry<T>): Promise<T[]> =>
  parseList(await ss.get(item), isEntry) ?? [];

/**
 * Reads the list, lets `change` make the new one and stores it; one writer at a time. After a
 * failed read nothing is changed. `change` may write the items that the list names; it answers
 * the very list it was given when nothing changes, and null to delete the item.
 */
export const updateStoredList = <T>(
  item: string,
  isEntry: IsEntry<T>,
  change: (entries: readonly T[]) => readonly T[] | null | Promise<readonly T[] | null>,
): Promise<readonly T[]> =>
  inTurn(locks.item(item), async () => {
    const before = await readStoredList(item, isEntry);
    const after = await change(before);
    if (after === null) await ss.delete(item);
    else if (after !== before) await ss.set(item, JSON.stringify(after));
    return after ?? [];
  });

/** The entry stands in the list before `write` stores what it names, so that a kill leaves nothing unlisted. */
export const listAndWrite = (
  item: string,
  entry: string,
  write: () => Promise<void>,
): Promise<void> =>
  inTurn(locks.item(item), async () => {
    const before = await readStoredList(item, isText);
    if (!before.includes(entry)) await ss.set(item, JSON.stringify([...before, entry]));
    await write();
  });

export const withEntry = (entries: readonly string[], entry: string): readonly string[] =>
  entries.includes(entry) ? entries : [...entries, entry];

export const withoutEntry = (entries: readonly string[], entry: string): readonly string[] =>
  entries.includes(entry) ? entries.filter((one) => one !== entry) : entries;
