import { beginWipe } from "@/db/local";
import { pause } from "@/utils/pause";
import { useIdentity } from "../identity";

/**
 * Erases everything, `delayMs` after what says so has appeared. It can't be prevented by then: the next
 * start finishes it. False: something is left.
 */
export async function wipeEverything(delayMs = 0): Promise<boolean> {
  await beginWipe();
  await pause(delayMs);
  return useIdentity
    .getState()
    .reset()
    .catch(() => false);
}
