/*
 * Derives the app's state from the page's visibility, so "inactive" never occurs.
 */
import type { AppStateService, AppStateStatus } from "./types";

const current = (): AppStateStatus => (document.hidden ? "background" : "active");

export const appState: AppStateService = {
  current,
  onChange(listener) {
    const report = () => listener(current());
    document.addEventListener("visibilitychange", report);
    return () => document.removeEventListener("visibilitychange", report);
  },
  // Holds for a hidden page too, so `onTimersChange` has nothing to report.
  hasTimers: () => true,
  onTimersChange: () => () => {},
};
