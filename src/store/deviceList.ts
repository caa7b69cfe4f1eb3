import { changeDecoy, decoyChange } from "@/db/decoyData";
import { readStoredList, updateStoredList } from "@/platform/secureStore/storedList";
import { guardMode } from "@/runtime/profileGuard";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { isDuress } from "./shownData";

/**
 * A list of the phone's, the same for all profiles. Behind the duress PIN there is another one, which
 * begins empty and is kept with the decoy.
 */
export function deviceList<T>(item: string, isEntry: (value: unknown) => value is T) {
  const readOfDecoy = async (): Promise<readonly T[]> => {
    const kept = await decoyChange(item);
    return Array.isArray(kept) ? kept.filter(isEntry) : [];
  };

  return {
    /** Fails when the store can't be read. */
    read: async (): Promise<readonly T[]> => {
      if (isDuress()) return readOfDecoy();
      const checkMode = guardMode();
      const stored = await readStoredList(item, isEntry);
      checkMode();
      return stored;
    },

    /** Gives the list as it is stored now. After a failure it is as it was. */
    change: async (change: (entries: readonly T[]) => readonly T[]): Promise<readonly T[]> => {
      if (isDuress()) {
        return inTurn(locks.item(item), async () => {
          const changed = await change(await readOfDecoy());
          await changeDecoy(item, changed);
          return changed;
        });
      }
      const checkMode = guardMode();
      const changed = await updateStoredList(item, isEntry, change);
      checkMode();
      return changed;
    },
  };
}
