import { setBackgroundColorAsync } from "expo-system-ui";
import { StatusBar } from "react-native";
import type { ApplyPageTheme, RememberPalette } from "./types";

/** The system draws the focus itself. */
export const applyPageTheme: ApplyPageTheme = ({ dark, background }) => {
  StatusBar.setBarStyle(dark ? "light-content" : "dark-content");
  setBackgroundColorAsync(background).catch(() => {}); // the app has no window
};

/** The system shows the first picture in the palette of its own appearance. */
export const rememberPalette: RememberPalette = () => {};
