import { pause } from "./pause";

/** Leaves half of a frame at 60 a second. */
const SLICE_MS = 8;

/** Long work calls it again and again: whenever the thread was used long enough, others come first. */
export function takeTurns(): () => Promise<void> {
  let beganAt = performance.now();
  return async () => {
    if (performance.now() - beganAt < SLICE_MS) return;
    await pause();
    beganAt = performance.now();
  };
}
