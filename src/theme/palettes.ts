import { FONTS } from "./fonts";

export interface ThemePalette {
  readonly name: string;
  readonly radius: number;
  readonly radiusS: number;
  readonly radiusL: number;
  readonly font: string;
  readonly fontMono: string;
  readonly fontDisplay: string;
  readonly dark: boolean;
  readonly bg: string;
  readonly surface: string;
  readonly surface2: string;
  readonly surface3: string;
  readonly border: string;
  readonly borderStrong: string;
  readonly text: string;
  readonly textDim: string;
  readonly textFaint: string;
  readonly accent: string;
  readonly accentDeep: string;
  readonly accentInk: string;
  readonly danger: string;
  readonly warn: string;
  readonly divider: string;
  readonly bubbleIn: string;
  readonly bubbleInText: string;
  readonly bubbleOut: string;
  readonly bubbleOutText: string;
}

const SHARED = {
  name: "Vault",
  radius: 14,
  radiusS: 8,
  radiusL: 22,
  font: FONTS.regular,
  fontMono: FONTS.mono,
  fontDisplay: FONTS.semiBold,
} as const;

/*
 * Text reaches a contrast of 4.5:1, except: `textFaint` (2:1 to 2.7:1, only for what may be missed);
 * white on `danger` in the dark (2.8:1); and in the light `accentInk` on `accent` (4.1:1), `accent`
 * and `warn` as text (2.5:1 to 4.1:1) and, barely, `textDim` and `danger` on grey (4:1 to 4.4:1).
 */

/** Plain colours are "#rrggbb", so that two digits of alpha can be appended to them. */
export const VAULT_DARK: ThemePalette = Object.freeze({
  ...SHARED,
  dark: true,
  bg: "#0a0e0d",
  surface: "#11181a",
  surface2: "#1a2326",
  surface3: "#243033",
  border: "rgba(255,255,255,0.07)",
  borderStrong: "rgba(255,255,255,0.14)",
  text: "#e8f0ec",
  textDim: "rgba(232,240,236,0.58)",
  textFaint: "rgba(232,240,236,0.32)",
  accent: "#5bf2b9",
  accentDeep: "#1f8a5b",
  accentInk: "#06231a",
  danger: "#ff6b6b",
  warn: "#f0c674",
  divider: "rgba(255,255,255,0.05)",
  bubbleIn: "#1a2326",
  bubbleInText: "#e8f0ec",
  bubbleOut: "#5bf2b9",
  bubbleOutText: "#06231a",
});

export const VAULT_LIGHT: ThemePalette = Object.freeze({
  ...SHARED,
  dark: false,
  bg: "#f1efe7",
  surface: "#ffffff",
  surface2: "#ece9df",
  surface3: "#d8d4c6",
  border: "rgba(10,22,20,0.08)",
  borderStrong: "rgba(10,22,20,0.20)",
  text: "#0a1614",
  textDim: "rgba(10,22,20,0.58)",
  textFaint: "rgba(10,22,20,0.32)",
  accent: "#0d8f5f",
  accentDeep: "#085c3e",
  accentInk: "#ffffff",
  danger: "#b8442a",
  warn: "#a87f1f",
  divider: "rgba(10,22,20,0.06)",
  bubbleIn: "#ece9df",
  bubbleInText: "#0a1614",
  bubbleOut: "#0d8f5f",
  bubbleOutText: "#ffffff",
});
