import { createContext, useContext } from "react";
import type { ThemePalette } from "./palettes";

export interface Theme {
  t: ThemePalette;
  dark: boolean;
  /** The palette follows the phone's appearance. */
  autoMode: boolean;
  setDark(dark: boolean): void;
  setAutoMode(autoMode: boolean): void;
  toggle(): void;
}

/** Apart from its provider: hot reload of a store replaces that one, and would leave two contexts. */
export const ThemeContext = createContext<Theme | null>(null);

export function useTheme(): Theme {
  const theme = useContext(ThemeContext);
  if (!theme) throw new Error("useTheme must be used within ThemeProvider");
  return theme;
}
