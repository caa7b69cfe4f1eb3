import { useEffect, useState } from "react";
import { useIsShown } from "@/components/shown";
import { runAt } from "@/platform/time/timers";
import { useMessages } from "@/store/messages";
import type { Message } from "@/types/message";

const QUIET_MS = 250;
const NONE: readonly Message[] = [];

const expiryOf = ({ expiresAt }: Message): number => expiresAt ?? Number.POSITIVE_INFINITY;

/**
 * The messages of all chats that hold the text, once the user pauses. Those of before stay until then.
 * It looks again whenever an author deletes something.
 */
export function useMessageSearch(query: string) {
  const wanted = query.trim();
  const isShown = useIsShown();
  const deletions = useMessages((state) => state.deletions);
  const [hits, setHits] = useState(NONE);
  /** The last text for which there was an answer. */
  const [answered, setAnswered] = useState("");
  if (!wanted && answered) {
    setHits(NONE);
    setAnswered("");
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was deleted is let go of
  useEffect(() => {
    if (!wanted || !isShown) return;
    const end = new AbortController();
    const show = (found: readonly Message[]) => {
      if (end.signal.aborted) return;
      setHits(found);
      setAnswered(wanted);
    };
    const timer = setTimeout(() => {
      useMessages
        .getState()
        .search(wanted, end.signal)
        .then(show, () => show(NONE));
    }, QUIET_MS);
    return () => {
      clearTimeout(timer);
      end.abort();
    };
  }, [wanted, isShown, deletions]);

  useEffect(() => {
    const nextExpiry = Math.min(...hits.map(expiryOf));
    if (!Number.isFinite(nextExpiry)) return;
    return runAt(nextExpiry, () => setHits(hits.filter((hit) => expiryOf(hit) > nextExpiry)));
  }, [hits]);

  return { hits, isSearching: wanted !== "" && wanted !== answered };
}
