import { beginWipe } from "@/db/local";
import { clipboard } from "@/platform/clipboard";
import { pause } from "@/platform/time/pause";
import { useIdentity } from "../identity";

/**
 * Erases everything, `delayMs` after `announce` has said so. By then it can't be prevented: the next
 * start finishes it. False: something is left.
 */
export async function wipeEverything(delayMs = 0, announce = () => {}): Promise<boolean> {
  await beginWipe();
  announce();
  void clipboard.emptyOwn().catch(() => {}); // it may have to wait until the lock is gone
  await pause(delayMs).catch(() => {}); // another wipe has begun
  return useIdentity
    .getState()
    .reset()
    .catch(() => false);
}
