import { type RefObject, useCallback, useRef, useState } from "react";

/**
 * For what is typed or chosen, and then used by a tap: those that have waited come in one go, before
 * the first of them is drawn. So a tap reads `latest`.
 */
export function useLatestState<T>(
  initial: T | (() => T),
): [drawn: T, set: (next: T) => void, latest: RefObject<T>] {
  const [drawn, draw] = useState(initial);
  const latest = useRef(drawn);
  const set = useCallback((next: T) => {
    latest.current = next;
    draw(() => next);
  }, []);
  return [drawn, set, latest];
}
