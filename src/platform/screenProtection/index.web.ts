import type { ScreenProtection } from "./types";

/** A browser offers nothing of the kind. Tests see here what was asked for. */
export const protectedBy = new Set<string>();

export const screenProtection: ScreenProtection = {
  async preventCapture(key, isOn) {
    if (isOn) protectedBy.add(key);
    else protectedBy.delete(key);
  },
};
