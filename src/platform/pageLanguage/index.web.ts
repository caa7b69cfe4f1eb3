/*
 * Sets the root element's language; without a document it does nothing.
 */
import type { ApplyPageLanguage } from "./types";

export const applyPageLanguage: ApplyPageLanguage = (code) => {
  if (globalThis.document) document.documentElement.lang = code;
};
