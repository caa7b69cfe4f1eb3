import { guardProfile, isUnanswered, perProfile } from "@/db/local";
import { withTimeLimit } from "@/platform/time/timeLimit";

/**
 * After a restore the members of a group tell what the backup doesn't know: see `showGroups`. Until one
 * has, a text could go to somebody who was removed since.
 */

const LIMIT_MS = 20_000;

/** What goes on with the answer, by group. */
const waiting = perProfile(() => new Map<string, () => void>());

/** False when nobody waits for the group's answer. */
export function endWait(groupId: string): boolean {
  const goOn = waiting().get(groupId);
  goOn?.();
  return goOn !== undefined;
}

/** One at a time for each group. */
export async function untilAnswered(groupId: string): Promise<void> {
  const checkProfile = guardProfile();
  const all = waiting();
  const answer = new Promise<void>((resolve) => all.set(groupId, resolve));
  try {
    if (!(await isUnanswered(groupId))) return; // it has just come
    await withTimeLimit(LIMIT_MS, "no answer", () => answer).catch(() => {});
    checkProfile();
  } finally {
    all.delete(groupId);
  }
}
