import { AppState } from "react-native";
import type { AppStateService, AppStateStatus } from "./types";

const known = (status: string): AppStateStatus =>
  status === "active" || status === "inactive" ? status : "background";

export const appState: AppStateService = {
  current: () => known(AppState.currentState),
  hasTimers: () => AppState.currentState === "active",
  onChange(listener) {
    const subscription = AppState.addEventListener("change", (status) => listener(known(status)));
    return () => subscription.remove();
  },
};
