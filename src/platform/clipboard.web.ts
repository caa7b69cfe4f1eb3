/*
 * Writes text to the browser's clipboard, by way of guarded.
 */
import type { Clipboard } from "./clipboard.types";
import { guarded } from "./faults";

export const clipboard: Clipboard = {
  write: (text) => guarded("clipboard", "write", () => navigator.clipboard.writeText(text)),
};
