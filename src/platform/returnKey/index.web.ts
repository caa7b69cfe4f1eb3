import type { SendWithReturnKey } from "./types";

/** With the shift key it begins a line. */
export const sendWithReturnKey: SendWithReturnKey = (send) => ({
  onKeyPress(event) {
    const key = event.nativeEvent as unknown as KeyboardEvent;
    if (key.key !== "Enter" || key.shiftKey || key.isComposing) return;
    event.preventDefault();
    send();
  },
});
