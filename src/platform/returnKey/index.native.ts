/*
 * Sends without adding a line or taking the focus away.
 */
import type { SendWithReturnKey } from "./types";

export const sendWithReturnKey: SendWithReturnKey = (send) => ({
  submitBehavior: "submit",
  onSubmitEditing: send,
});
