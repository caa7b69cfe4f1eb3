import { decoyIsSaved } from "@/db/decoyData";
import { getActiveDbSlot, ProfileChangedError } from "@/db/local";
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

/** For a change that has to wait for its turn: it fails when other data are shown by then. */
export function ifStillShown<T>(work: () => Promise<T>): () => Promise<T> {
  const isStillShown = rememberShownData();
  return async () => {
    if (!isStillShown()) throw new ProfileChangedError();
    return work();
  };
}

/** Reads what a store is to show. Undefined, however it ends, when other data are shown by then. */
export async function readToShow<T>(read: () => Promise<T>): Promise<T | undefined> {
  const isStillShown = rememberShownData();
  try {
    const result = await read();
    return isStillShown() ? result : undefined;
  } catch (error) {
    if (isStillShown()) throw error;
    return undefined;
  }
}

/**
 * Stores a change and then makes it in memory. In duress mode the database isn't asked: what memory
 * holds is kept with the decoy.
 */
export async function storeThenShow(
  store: () => Promise<unknown>,
  show: () => void,
): Promise<void> {
  const isStillShown = rememberShownData();
  if (!isDuress()) await store();
  if (isStillShown()) show();
  if (isDuress()) await decoyIsSaved();
}
