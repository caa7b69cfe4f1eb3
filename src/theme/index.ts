export { FONTS, fontAssets } from "./fonts";
export { type ThemePalette, VAULT_DARK, VAULT_LIGHT } from "./palettes";
export { type Theme, ThemeProvider, useTheme } from "./ThemeProvider";
export { useReduceMotion } from "./useReduceMotion";
