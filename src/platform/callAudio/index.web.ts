import type { CallAudio } from "./types";

/** The browser leads its sound where the user wants it. */
export const callAudio: CallAudio = {
  hasEarpiece: false,
  setCallMode: async () => {},
  setAwaited: () => {},
  setIdleMode: async () => {},
  routing: null,
};
