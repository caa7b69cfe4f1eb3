import { appState } from "../appState";

/** The Shell hears of the return to the app at the same moment, and must still find the flag set. */
const AFTER_RETURN_MS = 250;
const LONGEST_RETURN_MS = 4000;
/** Whoever is away longer has left the app, whatever question is still open. */
const LONGEST_PICKING_MS = 5 * 60_000;
/** Longer than the app is in front between the question for the camera and the camera. */
const BACK_AFTER_MS = 2_000;

let picking = false;
let begunAt = 0;
let latest = 0;
/** Questions to which there is no answer yet. */
let unanswered = 0;
/** Of the clock that can't be set. */
let returnedAt: number | null = null;

/** The call that has opened a picker isn't over: whoever opens another one has pressed twice. */
export const isPickerBusy = (): boolean =>
  picking && Math.abs(Date.now() - begunAt) < LONGEST_PICKING_MS;

/**
 * A system picker is open, or was until just now: the trip to it is no reason to lock the app. What was
 * chosen may still be copied when the user is back, and leaves for something else.
 */
export const isPicking = (): boolean => isPickerBusy() && !isBack();

const isBack = (): boolean =>
  returnedAt !== null && performance.now() - returnedAt >= BACK_AFTER_MS;

/** A question that goes with its window is never answered. Gives whether there was one. */
export function forgetPicking(): boolean {
  latest++;
  picking = false;
  return unanswered > 0 && !isBack();
}

/** Every call that opens a system picker, the camera or a permission prompt runs in here. */
export async function withPickingGuard<T>(action: () => Promise<T>): Promise<T> {
  const id = ++latest;
  picking = true;
  begunAt = Date.now();
  returnedAt = null;
  unanswered++;
  const stopWatching = appState.onChange((status) => {
    if (id !== latest) stopWatching();
    else if (status === "active") returnedAt ??= performance.now();
    else if (!isBack()) returnedAt = null;
  });
  try {
    return await action();
  } finally {
    unanswered--;
    stopWatching();
    clearOnReturn(id);
  }
}

/** The flag of a question that has followed at once stays. */
function clearOnReturn(id: number): void {
  let finished = false;
  const finish = () => {
    if (finished) return;
    finished = true;
    clearTimeout(fallback);
    stopListening();
    setTimeout(() => {
      if (id === latest) picking = false;
    }, AFTER_RETURN_MS);
  };
  const fallback = setTimeout(finish, LONGEST_RETURN_MS);
  const stopListening = appState.onChange((status) => status === "active" && finish());
  if (appState.current() === "active") finish();
}
