import type { ApplyPageTheme } from "./types";

/** The system draws the focus and its bars itself. */
export const applyPageTheme: ApplyPageTheme = () => {};
