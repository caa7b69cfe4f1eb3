import { setBackgroundColorAsync } from "expo-system-ui";
import { Appearance, StatusBar } from "react-native";
import type { ApplyPageTheme, RememberPalette } from "./types";

/** The system draws the focus itself. */
export const applyPageTheme: ApplyPageTheme = ({ dark, background }) => {
  StatusBar.setBarStyle(dark ? "light-content" : "dark-content");
  setBackgroundColorAsync(background).catch(() => {}); // the app has no window
};

/**
 * By this the system colours what is its own in and around the app, such as the buttons at the bottom:
 * see "plugins/navigationButtons.js". The first picture still has the phone's own appearance.
 */
export const rememberPalette: RememberPalette = (palette) =>
  Appearance.setColorScheme(palette === "auto" ? "unspecified" : palette);
