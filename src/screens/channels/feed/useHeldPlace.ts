import { useEffect, useRef, useState } from "react";
import type { FeedPost } from "@/types/feed";

/** More than so many at once, and whoever reads loses the place. */
const MAX_FOLLOWED = 10;
/** Whoever has waited longer for a load may have begun to read. */
const SHORT_LOAD_MS = 2_000;

/** Where the posts end that a reader has seen come. */
function endOfShown(feed: readonly FeedPost[], lastShown: number | null): number {
  if (lastShown === null) return feed.length;
  const end = feed.findLastIndex(({ seqNum }) => seqNum <= lastShown) + 1;
  return feed.length - end > MAX_FOLLOWED ? end : feed.length;
}

/**
 * While a long history comes in, the posts stay as they are. After a short load the feed goes on by
 * itself, after a long one when the reader wants it to.
 */
export function useHeldPlace(feed: readonly FeedPost[], isLoading: boolean, ownId?: string) {
  const [lastShown, setLastShown] = useState<number | null>(null);
  const heldSince = useRef(0);
  const newest = feed.at(-1);
  const end = endOfShown(feed, lastShown);
  const isHeld = end < feed.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when a load begins or ends
  useEffect(() => {
    if (!isLoading && Date.now() - heldSince.current < SHORT_LOAD_MS) setLastShown(null);
    if (isLoading && !isHeld) heldSince.current = Date.now();
  }, [isLoading]);

  const showAll = () => setLastShown(null);
  if (isLoading && !isHeld && newest && newest.seqNum !== lastShown) setLastShown(newest.seqNum);
  // What the user has just posted is to be seen.
  if (!isLoading && lastShown !== null && (!isHeld || newest?.from === ownId)) showAll();
  return { end, isHeld, showAll };
}
