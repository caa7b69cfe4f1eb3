/*
 * Opens the system's share sheet and answers true once that call resolves.
 */
import { Share } from "react-native";
import { guarded } from "../faults";
import type { OpenShareSheet } from "./types";

export const openShareSheet: OpenShareSheet = (text) =>
  guarded("share", "open", async () => {
    await Share.share(text);
    return true;
  });
