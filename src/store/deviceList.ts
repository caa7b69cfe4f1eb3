import { changeDecoy, decoyChange } from "@/db/decoyData";
import { readStoredList, updateStoredList } from "@/platform/secureStore/storedList";
import { ProfileChangedError } from "@/runtime/profileGuard";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { isDuress } from "./shownData";

/** Fails when the decoy has come or gone meanwhile: neither list shows in place of the other. */
async function whileShown<T>(entries: Promise<T>): Promise<T> {
  const isOfDecoy = isDuress();
  const result = await entries;
  if (isDuress() !== isOfDecoy) throw new ProfileChangedError();
  return result;
}

/**
 * A list of the phone's, the same for all profiles. Behind the duress PIN there is another one, which
 * begins empty and is kept with the decoy.
 */
export function deviceList<T>(item: string, isEntry: (value: unknown) => value is T) {
  type Change = (entries: readonly T[]) => readonly T[];

  const readOfDecoy = async (): Promise<readonly T[]> => {
    const kept = await decoyChange(item);
    return Array.isArray(kept) ? kept.filter(isEntry) : [];
  };

  const changeOfDecoy = (change: Change): Promise<readonly T[]> =>
    inTurn(locks.item(item), async () => {
      const changed = await change(await readOfDecoy());
      await changeDecoy(item, changed);
      return changed;
    });

  return {
    /** Fails when the store can't be read. */
    read: (): Promise<readonly T[]> =>
      whileShown(isDuress() ? readOfDecoy() : readStoredList(item, isEntry)),

    /** Gives the list as it is stored now. After a failure it is as it was. */
    change: (change: Change): Promise<readonly T[]> =>
      whileShown(isDuress() ? changeOfDecoy(change) : updateStoredList(item, isEntry, change)),
  };
}
