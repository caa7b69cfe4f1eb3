import { guardMode } from "@/db/profileGuard";
import { readStoredList, updateStoredList } from "@/utils/storedList";
import { usePreferences } from "./preferences";
import { isDuress } from "./shownData";

/**
 * A list of the phone's, the same for all profiles. Behind the duress PIN there is another one: it
 * begins empty, and is never stored.
 */
export function deviceList<T>(item: string, isEntry: (value: unknown) => value is T) {
  let decoy: readonly T[] = [];
  usePreferences.subscribe(({ duressActive }, before) => {
    if (duressActive !== before.duressActive) decoy = [];
  });

  return {
    /** Fails when the store can't be read. */
    read: async (): Promise<readonly T[]> => {
      if (isDuress()) return decoy;
      const checkMode = guardMode();
      const stored = await readStoredList(item, isEntry);
      checkMode();
      return stored;
    },

    /** Gives the list as it is stored now. After a failure it is as it was. */
    change: async (change: (entries: readonly T[]) => readonly T[]): Promise<readonly T[]> => {
      if (isDuress()) {
        decoy = change(decoy);
        return decoy;
      }
      const checkMode = guardMode();
      const changed = await updateStoredList(item, isEntry, change);
      checkMode();
      return changed;
    },
  };
}
