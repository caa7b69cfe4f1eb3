import { guarded } from "../faults";
import type { OpenShareSheet } from "./types";

export const openShareSheet: OpenShareSheet = ({ message }) =>
  guarded("share", "open", async () => {
    if (!navigator.share) return false;
    await navigator.share({ text: message }); // with the link apart, it would be sent twice
    return true;
  });
