export { FONTS, fontAssets } from "./fonts";
export { type ThemePalette, VAULT_DARK, VAULT_LIGHT } from "./palettes";
export { ThemeProvider } from "./ThemeProvider";
export { useReduceMotion } from "./useReduceMotion";
export { type Theme, useTheme } from "./useTheme";
