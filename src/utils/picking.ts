import { appState } from "@/platform/appState";

/** The Shell hears of the return to the app at the same moment, and must still find the flag set. */
const AFTER_RETURN_MS = 250;
const LONGEST_RETURN_MS = 4000;
/** Whoever is away longer has left the app, whatever question is still open. */
const LONGEST_PICKING_MS = 5 * 60_000;

let picking = false;
let begunAt = 0;
let latest = 0;

/** A system picker is open, or was until just now: the trip to it is no reason to lock the app. */
export const isPicking = (): boolean =>
  picking && Math.abs(Date.now() - begunAt) < LONGEST_PICKING_MS;

/** A question that goes with its window is never answered. */
export function forgetPicking(): void {
  latest++;
  picking = false;
}

/** Every call that opens a system picker, the camera or a permission prompt runs in here. */
export async function withPickingGuard<T>(action: () => Promise<T>): Promise<T> {
  const id = ++latest;
  picking = true;
  begunAt = Date.now();
  try {
    return await action();
  } finally {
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
