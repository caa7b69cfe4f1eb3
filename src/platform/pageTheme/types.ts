export interface PageTheme {
  dark: boolean;
  background: string;
  /** Outlines the control that the keyboard has reached. The background lines the outline. */
  focus: string;
}

/** Colours what lies around and behind the screens. */
export type ApplyPageTheme = (theme: PageTheme) => void;

/** Which palette the next start begins with, before it can read the stored choice. */
export type RememberPalette = (palette: "dark" | "light" | "auto") => void;
