import type { LauncherIcon } from "./types";

let icon: string | null = null;

/** For tests: as the user does. */
export function setLauncherIcon(name: string | null): void {
  icon = name;
}

export const launcherIcon: LauncherIcon = { current: () => icon };
