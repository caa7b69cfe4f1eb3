import { useCallback, useRef } from "react";

/**
 * Taps that have waited come one right after the other, before the effect of the first is drawn. Of what
 * is handed to one of these, only the first then happens.
 */
export function useOnePress(): (act: () => void) => void {
  const isPressed = useRef(false);
  return useCallback((act) => {
    if (isPressed.current) return;
    isPressed.current = true;
    setTimeout(() => {
      isPressed.current = false;
    }, 0);
    act();
  }, []);
}
