import { rmSync } from "node:fs";

/** What a test has started, and what went wrong in it. `setup.ts` ends it and reports. */

type End = () => Promise<unknown>;

const ends: { end: End; folder?: string }[] = [];
const crashes: Error[] = [];

/** The folder goes once all have ended: one phone after another can have the same. */
export const endLater = (end: End, folder?: string): void => void ends.push({ end, folder });
export const countStarted = (): number => ends.length;

/** All but the first ones. */
export async function endStarted(kept = 0): Promise<void> {
  const ended = ends.splice(kept);
  await Promise.all(ended.map(({ end }) => end()));
  for (const { folder } of ended) {
    if (folder) rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  }
}

export const noteCrash = (error: Error): void => void crashes.push(error);

/** Fails with the first error that nobody has caught in a phone since the last call. */
export function throwCrash(): void {
  const [first] = crashes.splice(0);
  if (first) throw first;
}
