/**
 * Work that may bring a file to the phone, by the file's address. Whoever deletes the file before
 * that has ended has to do it once more.
 */
const running = new Map<string, Set<Promise<unknown>>>();

export async function whileBringing<T>(file: string, work: () => Promise<T>): Promise<T> {
  const run = work();
  const runs = running.get(file) ?? new Set();
  running.set(file, runs.add(run));
  try {
    return await run;
  } finally {
    runs.delete(run);
    if (runs.size === 0) running.delete(file);
  }
}

/** Null when nothing brings it. */
export function endOfBringing(file: string): Promise<unknown> | null {
  const runs = running.get(file);
  return runs ? Promise.allSettled(runs) : null;
}

/** By reference: what is fetched before anybody looks at it, now or when its turn comes. */
const coming = new Map<string, Promise<unknown>>();
const listeners = new Set<(reference: string) => void>();

export function noteComing(reference: string, arrival: Promise<unknown>): void {
  coming.set(reference, arrival);
  void arrival.finally(() => {
    if (coming.get(reference) === arrival) coming.delete(reference);
    for (const listener of [...listeners]) listener(reference);
  });
}

/** Called when something has come, or won't. Returns the function that stops listening. */
export function onArrival(listener: (reference: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Ends at once where nothing is on its way. */
export const endOfComing = async (reference: string): Promise<void> =>
  void (await coming.get(reference));
