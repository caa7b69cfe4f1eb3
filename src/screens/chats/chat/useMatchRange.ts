import { useState } from "react";
import type { ChatSearch } from "./useChatSearch";

const STEP = 40;

/** Of thousands of matches, those around the current one; scrolling on brings the next ones. */
export function useMatchRange({ matches, current }: ChatSearch) {
  const [grown, setGrown] = useState({ around: "", older: 0, newer: 0 });
  const around = `${matches?.length} ${matches?.[current]?.id}`;
  const { older, newer } = grown.around === around ? grown : { older: 0, newer: 0 };
  const from = Math.max(0, current - STEP - older);
  const to = current + STEP + newer;
  const last = matches?.length ?? 0;
  return {
    from,
    to,
    showOlder: () => from > 0 && setGrown({ around, older: older + STEP, newer }),
    showNewer: () => to < last && setGrown({ around, older, newer: newer + STEP }),
  };
}
