import { useState } from "react";
import { useIsShown } from "./shown";

/**
 * For what can open after a wait: it comes once its screen can be seen, or it would lie over the lock. From
 * then on it stays, so that nothing in it is lost while something covers it. Every `Modal` asks this itself.
 */
export function useOpening(isWanted: boolean): boolean {
  const isShown = useIsShown();
  const [isOpen, setOpen] = useState(false);
  const next = isWanted && (isOpen || isShown);
  if (next !== isOpen) setOpen(next);
  return next;
}
