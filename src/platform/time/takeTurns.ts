import { pause } from "./pause";

const MAX_BUSY_MS = 8;

/**
 * For long work in small steps. What it gives is called after each: it lets the others that wait for
 * the application's thread go on, once the work has held it for a while.
 */
export function takeTurns(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < MAX_BUSY_MS) return;
    await pause();
    since = performance.now();
  };
}
