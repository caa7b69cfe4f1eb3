/*
 * Passes on React Native's app state and adds the timer rules of `withAndroidTimers`.
 */
import { AppState } from "react-native";
import { withAndroidTimers } from "./androidTimers";
import type { AppStateStatus } from "./types";

/**
 * A missing status, or another one such as "unknown", counts as background.
 */
const known = (status?: string | null): AppStateStatus =>
  status === "active" || status === "inactive" ? status : "background";

export const appState = withAndroidTimers({
  current: () => known(AppState.currentState),
  onChange(listener) {
    const subscription = AppState.addEventListener("change", (status) => listener(known(status)));
    return () => subscription.remove();
  },
});
