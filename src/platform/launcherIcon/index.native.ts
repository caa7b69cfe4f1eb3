import {
  getAppIconName,
  setAlternateAppIcon,
  supportsAlternateIcons,
} from "expo-alternate-app-icons";
import { File, Paths } from "expo-file-system";
import { AppState } from "react-native";
import type { LauncherIcon } from "./types";

/** Of the package's `File`, whose types here are those of its empty web version. */
interface TextFile {
  readonly exists: boolean;
  textSync(): string;
  writeSync(text: string): void;
  moveSync(to: TextFile, options: { overwrite: boolean }): void;
}

const fileNamed = (name: string) => new File(Paths.document, name) as unknown as TextFile;

/**
 * The package reads the icon off the window on screen. An app that is woken without one would take
 * itself for undisguised, so the choice is kept here too.
 */
const memory = fileNamed("launcher-icon");

const remembered = (): string | null => (memory.exists && memory.textSync()) || null;

/** Takes its place when it is whole: on a full disk a file that is written anew ends up empty. */
function remember(name: string | null): void {
  const next = fileNamed("launcher-icon.next");
  next.writeSync(name ?? "");
  next.moveSync(memory, { overwrite: true });
}

/** Since the process started. The window keeps its old icon until Android closes it. */
let changed: string | null | undefined;

export const launcherIcon: LauncherIcon = {
  isSupported: () => supportsAlternateIcons,

  current() {
    if (changed !== undefined) return changed;
    const shown = getAppIconName();
    if (shown === null && AppState.currentState !== "active") return remembered();
    try {
      if (shown !== remembered()) remember(shown);
    } catch {} // the next look tries again
    return shown;
  },

  async set(name) {
    // The package switches off the icon of the window, which would leave the last one beside the new.
    if (changed !== undefined && getAppIconName() !== changed) {
      throw new Error("the last change isn't through yet");
    }
    const before = launcherIcon.current();
    remember(name); // first: a message may come at any moment
    try {
      await setAlternateAppIcon(name);
    } catch (error) {
      remember(before);
      throw error;
    }
    changed = name;
  },
};
