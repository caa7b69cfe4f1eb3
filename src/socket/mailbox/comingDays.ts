import { withTimeLimit } from "@/platform/time/timeLimit";
import { unifiedPush } from "@/platform/unifiedPush";

/** A phone whose app isn't opened for so long can still be woken. */
const DAYS_AHEAD = 7;
const LIMIT_MS = 2_000;

async function canBeWoken(): Promise<boolean> {
  const module = unifiedPush.module();
  if (!module) return false;
  try {
    return Boolean(await withTimeLimit(LIMIT_MS, "", () => module.getSavedDistributor()));
  } catch {
    return false;
  }
}

/** Those whose mailboxes a login names too, so that their mail wakes the phone. */
export async function comingDays(today: number): Promise<number[]> {
  if (!(await canBeWoken())) return [];
  return Array.from({ length: DAYS_AHEAD }, (_, i) => today + 1 + i);
}
