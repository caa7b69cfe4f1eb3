import { create } from "zustand";

const sight = create<{ isInSight: boolean }>()(() => ({ isInSight: true }));

/** Told by the shell: whether the app is in front, unlocked, and has nothing over it. */
export const noteSight = (isInSight: boolean): void => sight.setState({ isInSight });

/**
 * Another app opens above the lock as well. So whatever opens one after a wait does it through here, with
 * what `rememberShownData` gave before the wait. Gives whether it was opened.
 */
export async function openOtherApp(
  isStillShown: () => boolean,
  open: () => Promise<unknown>,
): Promise<boolean> {
  if (!sight.getState().isInSight || !isStillShown()) return false;
  await open();
  return true;
}

/** For what was made to be handed on: it can wait until the user is back. */
export const untilInSight = (): Promise<void> =>
  new Promise((resolve) => {
    if (sight.getState().isInSight) return resolve();
    const stop = sight.subscribe(({ isInSight }) => {
      if (!isInSight) return;
      stop();
      resolve();
    });
  });
