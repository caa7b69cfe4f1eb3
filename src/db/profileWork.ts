import { withTimeLimit } from "@/platform/time/timeLimit";
import { getActiveDbSlot, guardProfile, switchDbSlot } from "./core";

export { ProfileChangedError } from "./core";

/**
 * Keeps work that was begun for one profile (receiving, the outbox, a registration, a broadcast)
 * out of another one's database. A switch waits for such work, but not for long: what still runs
 * afterwards fails with a `ProfileChangedError` at its next check, or call of the database.
 *
 * Whatever waits for the network or the key store runs in `runForProfile`. `checkProfile` follows every
 * wait but the database's, and stands in every `catch` that goes on; outside such work `guardProfile`
 * gives the same check, and `tryForProfile` does both. What the engine remembers for a profile is made
 * with `perProfile`, called where the value is used and never kept over a wait. What a store shows is
 * read with `readToShow`.
 */

const LEAVE_LIMIT_MS = 5_000;

/** With the slot that each belongs to. */
const running = new Map<Promise<unknown>, string>();

/**
 * Fails at once when the slot isn't the active one, and in the end when it no longer is. The work
 * must call `checkProfile` after each wait for something else than the database: the network, the
 * key store, files, a lock. The database checks its own calls.
 */
export async function runForProfile<T>(
  slot: string,
  work: (checkProfile: () => void) => Promise<T>,
): Promise<T> {
  const checkProfile = guardProfile(slot);
  checkProfile();
  const run = work(checkProfile);
  running.set(run, slot);
  try {
    const result = await run;
    checkProfile();
    return result;
  } finally {
    running.delete(run);
  }
}

/** Makes `slot` the active one for the database. Nothing happens when it is. */
export async function moveToProfile(slot: string): Promise<void> {
  const left = getActiveDbSlot();
  if (slot === left) return;
  const rest = [...running].filter(([, owner]) => owner === left).map(([run]) => run);
  await withTimeLimit(LEAVE_LIMIT_MS, "", () => Promise.allSettled(rest)).catch(() => {});
  await switchDbSlot(slot);
}
