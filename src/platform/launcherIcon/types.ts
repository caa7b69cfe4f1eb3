export interface LauncherIcon {
  /** The icon that the user has chosen in place of the app's own; null for that one. */
  current(): string | null;
}
