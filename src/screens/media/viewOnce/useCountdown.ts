/*
 * Counts thirty seconds down while `isOn` holds, keeps the rest in a ref during a pause, and calls
 * the newest `onEnd` at zero.
 */
import { useEffect, useRef, useState } from "react";

const COUNTDOWN_MS = 30_000;
const STEP_MS = 100;

/** Counts while it is on, and stands still meanwhile. `left` goes from 1 to 0. */
export function useCountdown(isOn: boolean, onEnd: () => void): { left: number; seconds: number } {
  const [leftMs, setLeftMs] = useState(COUNTDOWN_MS);
  const held = useRef(COUNTDOWN_MS);
  const end = useRef(onEnd);
  useEffect(() => {
    end.current = onEnd;
  }, [onEnd]);
  useEffect(() => {
    if (!isOn) return;
    // Measured by the clock, because late ticks would add up: with 12000 ms held, the end is 12 s
    // away.
    const endsAt = performance.now() + held.current;
    const timer = setInterval(() => {
      held.current = Math.max(0, endsAt - performance.now());
      setLeftMs(held.current);
      if (held.current > 0) return;
      clearInterval(timer);
      end.current();
    }, STEP_MS);
    return () => clearInterval(timer);
  }, [isOn]);
  return { left: leftMs / COUNTDOWN_MS, seconds: Math.ceil(leftMs / 1000) };
}
