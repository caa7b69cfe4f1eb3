import type { AppStateService } from "./types";

/**
 * Android runs the app's timers while it is on screen, and as long as any work goes on that the
 * system has begun in it.
 */

const listeners = new Set<() => void>();
let running = 0;

function count(change: 1 | -1): void {
  running += change;
  for (const listener of [...listeners]) listener();
}

/** Goes around all work that the system begins. */
export async function asSystemTask<T>(work: () => Promise<T>): Promise<T> {
  count(1);
  try {
    return await work();
  } finally {
    count(-1);
  }
}

export const withAndroidTimers = (
  state: Pick<AppStateService, "current" | "onChange">,
): AppStateService => ({
  ...state,
  hasTimers: () => state.current() === "active" || running > 0,
  onTimersChange(listener) {
    const stopListening = state.onChange(listener);
    listeners.add(listener);
    return () => {
      stopListening();
      listeners.delete(listener);
    };
  },
});
