import type { LauncherIcon } from "./types";

export const launcherIcon: LauncherIcon = { current: () => null };
