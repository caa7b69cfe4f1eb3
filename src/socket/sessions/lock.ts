import { guardProfile } from "@/db/local";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";

/**
 * One ratchet session is worked on by one chain of calls at a time: whoever loads a peer's session,
 * advances it and saves it does all three while it holds the peer's lock.
 */

/** Passed down a chain of calls, so that it never waits for itself. */
export interface LockContext {
  /** The Orvel IDs of the peers whose lock the chain holds. */
  heldKeys: Set<string>;
}

/**
 * First come, first served for each peer. There is no time limit: the work has its own. Fails when
 * the profile has changed while it waited.
 */
export async function withSessionLock<T>(
  peerId: string,
  work: (context: LockContext) => Promise<T>,
  context: LockContext = { heldKeys: new Set() },
): Promise<T> {
  if (context.heldKeys.has(peerId)) return work(context);

  const checkProfile = guardProfile();
  return inTurn(locks.sessionWith(peerId), async () => {
    checkProfile();
    context.heldKeys.add(peerId);
    try {
      return await work(context);
    } finally {
      context.heldKeys.delete(peerId);
    }
  });
}
