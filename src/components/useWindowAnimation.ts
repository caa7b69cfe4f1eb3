import { useState } from "react";
import { useReduceMotion } from "@/theme";

/**
 * How a `Modal` comes and goes. While it is open that stays: for another animation Android makes its
 * window anew, above all that have opened since, and so above the lock.
 */
export function useWindowAnimation<Kind extends "fade" | "slide">(
  kind: Kind,
  isOpen: boolean,
): Kind | "none" {
  const reduceMotion = useReduceMotion();
  const [isStill, setStill] = useState(reduceMotion);
  if (!isOpen && isStill !== reduceMotion) setStill(reduceMotion);
  return isStill ? "none" : kind;
}
