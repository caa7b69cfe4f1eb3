import { setBackgroundColorAsync } from "expo-system-ui";
import { Appearance, StatusBar } from "react-native";
import { launcherIcon } from "../launcherIcon";
import type { ApplyPageTheme, RememberPalette } from "./types";

/** The system draws the focus itself. */
export const applyPageTheme: ApplyPageTheme = ({ dark, background }) => {
  StatusBar.setBarStyle(dark ? "light-content" : "dark-content");
  setBackgroundColorAsync(background).catch(() => {}); // the app has no window
};

/**
 * By this the system colours what is its own in and around the app, such as the buttons at the bottom:
 * see "plugins/navigationButtons.js". The first picture still has the phone's own appearance.
 *
 * With another icon the window would be made anew without end: its class is switched off then, Android
 * can't look up that it copes with the change, and each new window begins with the phone's appearance.
 */
export const rememberPalette: RememberPalette = (palette) => {
  if (!hasOwnIcon()) return;
  Appearance.setColorScheme(palette === "auto" ? "unspecified" : palette);
};

function hasOwnIcon(): boolean {
  try {
    return launcherIcon.current() === null;
  } catch {
    return false; // in doubt the app can be used
  }
}
