import { giveUpAfter, runAt } from "./timers";

/** Timers by name, at most one of each. */
export function namedTimers<Name extends string>() {
  /** What calls them off. */
  const pending = new Map<Name, () => void>();

  const clear = (name: Name): void => {
    pending.get(name)?.();
    pending.delete(name);
  };
  /** Replaces the one that is pending. */
  const replace = (name: Name, run: () => void, start: (run: () => void) => () => void): void => {
    clear(name);
    const callOff = start(() => {
      pending.delete(name);
      run();
    });
    pending.set(name, callOff);
  };

  return {
    isSet: (name: Name): boolean => pending.has(name),
    /** For what may be late. */
    set: (name: Name, delayMs: number, run: () => void): void =>
      replace(name, run, (runOnce) => {
        const timer = setTimeout(runOnce, delayMs);
        return () => clearTimeout(timer);
      }),
    /** See `giveUpAfter`. */
    setLimit: (name: Name, limitMs: number, giveUp: () => void): void =>
      replace(name, giveUp, (runOnce) => giveUpAfter(limitMs, runOnce)),
    /** See `runAt`. */
    setDate: (name: Name, time: number, run: () => void): void =>
      replace(name, run, (runOnce) => runAt(time, runOnce)),
    /** All of them, when none is named. */
    clear(...names: Name[]): void {
      for (const name of names.length > 0 ? names : [...pending.keys()]) clear(name);
    },
  };
}
