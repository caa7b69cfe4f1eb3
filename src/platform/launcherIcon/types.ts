export interface LauncherIcon {
  isSupported(): boolean;
  /** The icon that the user has chosen in place of the app's own; null for that one. */
  current(): string | null;
  /** `look` is for a place that doesn't know the icons by their names. */
  set(name: string | null, look: IconLook): Promise<void>;
}

export interface IconLook {
  /** What stands beside the icon. */
  title: string;
  picture: PictureFile;
}

/** What an imported picture is: a number on Android, an address in the browser. */
export type PictureFile = number | string | { uri: string };
