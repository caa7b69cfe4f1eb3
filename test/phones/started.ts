/** What a test has started, and what went wrong in it. `setup.ts` ends it and reports. */

type End = () => Promise<unknown>;

const ends: End[] = [];
const crashes: Error[] = [];

export const endLater = (end: End): void => void ends.push(end);
export const countStarted = (): number => ends.length;

/** All but the first ones. */
export async function endStarted(kept = 0): Promise<void> {
  await Promise.all(ends.splice(kept).map((end) => end()));
}

export const noteCrash = (error: Error): void => void crashes.push(error);

/** Fails with the first error that nobody has caught in a phone since the last call. */
export function throwCrash(): void {
  const [first] = crashes.splice(0);
  if (first) throw first;
}
