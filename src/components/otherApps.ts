import { create } from "zustand";

const others = create<{ mayOpen: boolean }>()(() => ({ mayOpen: true }));

/** Told by the shell: whether the app is in front, unlocked, and has nothing over it. */
export const letOthersOpen = (mayOpen: boolean): void => others.setState({ mayOpen });

/**
 * Another app opens above the lock as well. So whatever opens one after a wait does it through here, with
 * what `rememberShownData` gave before the wait. Gives whether it was opened.
 */
export async function openOtherApp(
  isStillShown: () => boolean,
  open: () => Promise<unknown>,
): Promise<boolean> {
  if (!others.getState().mayOpen || !isStillShown()) return false;
  await open();
  return true;
}

/** For what was made to be handed on: it can wait until the user is back. */
export const untilOthersMayOpen = (): Promise<void> =>
  new Promise((resolve) => {
    if (others.getState().mayOpen) return resolve();
    const stop = others.subscribe(({ mayOpen }) => {
      if (!mayOpen) return;
      stop();
      resolve();
    });
  });
