/*
 * Does nothing, as a native app has no page to mark.
 */
import type { ApplyPageLanguage } from "./types";

export const applyPageLanguage: ApplyPageLanguage = () => {};
