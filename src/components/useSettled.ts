import { useEffect, useState } from "react";

const SETTLED_AFTER_MS = 300;

/** False for a moment after something has come: the second tap of a double tap isn't meant for it. */
export function useSettled(): boolean {
  const [isSettled, setSettled] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), SETTLED_AFTER_MS);
    return () => clearTimeout(timer);
  }, []);
  return isSettled;
}
