import { guardProfile, isUnanswered, noteAnswered, perProfile } from "@/db/local";
import { withTimeLimit } from "@/utils/timeLimit";

/**
 * After a restore the members of a group tell what the backup doesn't know: see `showGroups`. Until one
 * has, a text could go to somebody who was removed since.
 */

const LIMIT_MS = 20_000;

/** What goes on with the answer, by group. */
const waiting = perProfile(() => new Map<string, () => void>());

export async function noteAnswer(groupId: string): Promise<void> {
  await noteAnswered(groupId);
  waiting().get(groupId)?.();
  waiting().delete(groupId);
}

/** The caller holds the lock under which texts to the group follow one another. */
export async function untilAnswered(groupId: string): Promise<void> {
  const checkProfile = guardProfile();
  const answer = new Promise<void>((resolve) => waiting().set(groupId, resolve));
  if (!(await isUnanswered(groupId))) return; // it has just come
  await withTimeLimit(LIMIT_MS, "no answer", () => answer).catch(() => {});
  checkProfile();
  await noteAnswer(groupId);
}
