import { useState } from "react";
import type { ChatSearch } from "./useChatSearch";

const STEP = 40;

/**
 * Of thousands of matches, those around the current one; scrolling on brings the next ones. It moves
 * only with every 40th match. `place` then says so: there can be as many as before.
 */
export function useMatchRange({ matches, current, foundText }: ChatSearch) {
  const [grown, setGrown] = useState({ place: "", older: 0, newer: 0 });
  const start = current - (current % STEP);
  const place = `${start} ${foundText}`;
  const { older, newer } = grown.place === place ? grown : { older: 0, newer: 0 };
  const from = Math.max(0, start - STEP - older);
  const to = start + 2 * STEP + newer;
  const hasNewer = to < (matches?.length ?? 0);
  return {
    place,
    from,
    to,
    hasNewer,
    showOlder: () => from > 0 && setGrown({ place, older: older + STEP, newer }),
    showNewer: () => hasNewer && setGrown({ place, older, newer: newer + STEP }),
  };
}
