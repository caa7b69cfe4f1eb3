import type { Haptics } from "./types";

/** Milliseconds on, off, on … */
function vibrate(pattern: number[]): void {
  // Browsers refuse, loudly, before the first touch.
  if (globalThis.navigator?.userActivation?.hasBeenActive) navigator.vibrate?.(pattern);
}

export const haptics: Haptics = {
  impact: (strength) => vibrate([strength === "light" ? 10 : 40]),
  success: () => vibrate([10, 50, 10]),
};
