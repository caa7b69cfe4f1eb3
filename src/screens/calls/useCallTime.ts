import { useEffect, useState } from "react";
import { formatMs } from "@/utils/formatMs";

/** How long a call has run, drawn anew every second. It stands still at 00:00 before the start. */
export function useCallTime(startedAt: number | null): string {
  const [elapsedMs, setElapsedMs] = useState(() => elapsedSince(startedAt));
  useEffect(() => {
    if (startedAt === null) return;
    const look = () => setElapsedMs(elapsedSince(startedAt));
    look();
    const timer = setInterval(look, 1000);
    return () => clearInterval(timer);
  }, [startedAt]);
  return formatMs(elapsedMs);
}

const elapsedSince = (startedAt: number | null): number =>
  startedAt === null ? 0 : Math.max(0, Date.now() - startedAt);
