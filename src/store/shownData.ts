import { getActiveDbSlot } from "@/db/local";
import { usePreferences } from "./preferences";

/** In duress mode the stores show invented data, and write nothing to the real database. */
export const isDuress = (): boolean => usePreferences.getState().duressActive;

/**
 * Called before a wait. The result tells whether the stores still show the same data: what belongs
 * to one profile must not get into the memory of another, or into the decoy's.
 */
export function rememberShownData(): () => boolean {
  const before = { slot: getActiveDbSlot(), duress: isDuress() };
  return () => getActiveDbSlot() === before.slot && isDuress() === before.duress;
}

/** Stores a change, except in duress mode, and then makes it in memory. */
export async function storeThenShow(
  store: () => Promise<unknown>,
  show: () => void,
): Promise<void> {
  const isStillShown = rememberShownData();
  if (!isDuress()) await store();
  if (isStillShown()) show();
}
