/** Timers by name, at most one of each. */
export function namedTimers<Name extends string>() {
  const pending = new Map<Name, ReturnType<typeof setTimeout>>();
  return {
    isSet: (name: Name): boolean => pending.has(name),
    /** Replaces the one that is pending. */
    set(name: Name, delayMs: number, run: () => void): void {
      clearTimeout(pending.get(name));
      const timer = setTimeout(() => {
        pending.delete(name);
        run();
      }, delayMs);
      pending.set(name, timer);
    },
    /** All of them, when none is named. */
    clear(...names: Name[]): void {
      for (const name of names.length > 0 ? names : pending.keys()) {
        clearTimeout(pending.get(name));
        pending.delete(name);
      }
    },
  };
}
