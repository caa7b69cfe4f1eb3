import { loadGroups, perProfile } from "@/db/local";
import { withTimeLimit } from "@/utils/timeLimit";

/**
 * After a restore the members of a group tell what the backup doesn't know: see `showGroups`. Until one
 * has, a text could go to somebody who was removed since.
 */

const LIMIT_MS = 20_000;

interface Answer {
  isThere: Promise<void>;
  come(): void;
}

/** By group. */
const awaited = perProfile(() => new Map<string, Answer>());

export async function awaitAnswers(): Promise<void> {
  for (const { id } of await loadGroups()) {
    let come = () => {};
    const isThere = new Promise<void>((resolve) => {
      come = resolve;
    });
    if (!awaited().has(id)) awaited().set(id, { isThere, come });
  }
}

export function noteAnswer(groupId: string): void {
  awaited().get(groupId)?.come();
  awaited().delete(groupId);
}

/** Null where none is awaited. Never fails. */
export function firstAnswer(groupId: string): Promise<void> | null {
  const answer = awaited().get(groupId);
  if (!answer) return null;
  return withTimeLimit(LIMIT_MS, "no answer", () => answer.isThere).catch(() => {
    if (awaited().get(groupId) === answer) noteAnswer(groupId);
  });
}
