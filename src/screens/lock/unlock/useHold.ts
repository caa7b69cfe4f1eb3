import { useEffect, useMemo, useRef } from "react";

const STEP_MS = 500;
const STEPS = 6;

/**
 * A finger that stays for three seconds, and may move a little: React Native gives its own long press up
 * after the width of a few letters. It also doesn't tell of a press's end when the next one follows at
 * once, so that each start ends what was counted before.
 */
export function useHold(onHeld: () => void): { press: object; stop: () => void } {
  const latest = useRef(onHeld);
  latest.current = onHeld;
  const hold = useMemo(() => {
    let timer: ReturnType<typeof setInterval> | undefined;
    const stop = () => clearInterval(timer);
    const start = () => {
      stop();
      let steps = 0;
      // Steps and no single wait: a phone that stands still hears only later that the finger has gone.
      timer = setInterval(() => {
        if (++steps < STEPS) return;
        stop();
        latest.current();
      }, STEP_MS);
    };
    /** The page would scroll away under the finger, which the package's types don't know of. */
    const press: object = { blockNativeResponder: true, onPressIn: start, onPressOut: stop };
    return { press, stop };
  }, []);
  useEffect(() => hold.stop, [hold]);
  return hold;
}
