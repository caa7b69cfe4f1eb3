import { guarded } from "../faults";
import type { Clipboard } from "./types";

export const clipboard: Clipboard = {
  write: (text) => guarded("clipboard", "write", () => navigator.clipboard.writeText(text)),
  clear: () => clipboard.write(""),
  emptyOwn: async () => {}, // a page would have to ask the user what is in it
  read: () => guarded("clipboard", "read", () => navigator.clipboard.readText()),
};
