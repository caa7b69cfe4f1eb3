import { guardProfile } from "@/db/local";
import { guardMode } from "@/runtime/profileGuard";

/**
 * What was begun before duress mode changes nothing in it, and what was begun for a channel nothing
 * after its removal.
 */

/** Goes around every wait of an action. It fails as soon as duress mode has begun. */
export function guardSteps(): <Result>(wait: Promise<Result>) => Promise<Result> {
  const checkMode = guardMode();
  return async (wait) => {
    try {
      return await wait;
    } finally {
      checkMode();
    }
  };
}

/** Tells whether duress mode has neither begun nor ended since. */
export function watchMode(): () => boolean {
  const checkMode = guardMode();
  return () => {
    try {
      checkMode();
      return true;
    } catch {
      return false;
    }
  };
}

/** How often each channel was removed. */
const removals = new Map<string, number>();

export const noteRemoval = (channelId: string): void =>
  void removals.set(channelId, (removals.get(channelId) ?? 0) + 1);

/** Tells whether the channel was removed since. */
export function watchRemoval(channelId: string): () => boolean {
  const before = removals.get(channelId);
  return () => removals.get(channelId) !== before;
}

/** For work on the feed that one profile has: the active one, unless its slot is given. */
export function guardFeed(channelId: string, slot?: string): () => void {
  const checkProfile = guardProfile(slot);
  const isRemoved = watchRemoval(channelId);
  return () => {
    checkProfile();
    if (isRemoved()) throw new Error("not_subscribed");
  };
}
