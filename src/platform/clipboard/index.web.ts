import { guarded } from "../faults";
import type { Clipboard } from "./types";

export const clipboard: Clipboard = {
  write: (text) => guarded("clipboard", "write", () => navigator.clipboard.writeText(text)),
};
