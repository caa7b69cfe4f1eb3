import { useEffect, useState } from "react";

/** False for a moment after something has come: the second tap of a double tap isn't meant for it. */
export function useSettled(afterMs = 300): boolean {
  const [isSettled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), afterMs);
    return () => clearTimeout(timer);
  }, [afterMs]);
  return isSettled;
}
