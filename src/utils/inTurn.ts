import type { Lock } from "./locks";

const tails = new Map<Lock, Promise<unknown>>();

/** Runs the work that shares a lock one after another, in the order of the calls. */
export function inTurn<T>(lock: Lock, work: () => Promise<T>): Promise<T> {
  const result = (tails.get(lock) ?? Promise.resolve()).then(work);
  const tail = result
    .catch(() => {})
    .then(() => {
      if (tails.get(lock) === tail) tails.delete(lock);
    });
  tails.set(lock, tail);
  return result;
}

/** Held or waited for: says which one a test hangs on. */
export const locksInUse = (): Lock[] => [...tails.keys()];
