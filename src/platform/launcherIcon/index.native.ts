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
  write(text: string): void;
}

/**
 * The package reads the icon off the window on screen. An app that is woken without one would take
 * itself for undisguised, so the choice is kept here too.
 */
const memory = new File(Paths.document, "launcher-icon") as unknown as TextFile;

const remembered = (): string | null => (memory.exists && memory.textSync()) || null;
const remember = (name: string | null): void => memory.write(name ?? "");

/** Since the process started. The window keeps its old icon until Android closes it. */
let changed: string | null | undefined;

export const launcherIcon: LauncherIcon = {
  isSupported: () => supportsAlternateIcons,

  current() {
    if (changed !== undefined) return changed;
    const shown = getAppIconName();
    if (shown === null && AppState.currentState !== "active") return remembered();
    if (shown !== remembered()) remember(shown);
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
