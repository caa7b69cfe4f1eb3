import { withAndroidTimers } from "./androidTimers";
import type { AppStateStatus } from "./types";

const listeners = new Set<(status: AppStateStatus) => void>();
let status: AppStateStatus = "active";

/** For tests: sends this phone's app to the background, or brings it back. */
export function moveApp(next: AppStateStatus): void {
  if (next === status) return;
  status = next;
  for (const listener of [...listeners]) listener(next);
}

export const appState = withAndroidTimers({
  current: () => status,
  onChange(listener) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
});
