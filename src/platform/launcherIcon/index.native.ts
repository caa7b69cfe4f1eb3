import type { LauncherIcon } from "./types";

/** The app has no other icon yet. */
export const launcherIcon: LauncherIcon = { current: () => null };
