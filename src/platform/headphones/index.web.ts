import type { Headphones } from "./types";

/** The browser leads its sound where the user wants it, and tells nobody. */
export const headphones: Headphones = { onUnplug: () => () => {} };
