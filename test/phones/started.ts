import { rmSync } from "node:fs";

/** What a test has started, and what went wrong in it. `setup.ts` ends it and reports. */

type End = () => Promise<unknown>;

const started: (End | string)[] = [];
const crashes: Error[] = [];

/** A folder goes once all else has ended: one phone after another can have the same. */
export const endLater = (one: End | string): void => void started.push(one);
export const countStarted = (): number => started.length;

/** All but the first ones. */
export async function endStarted(kept = 0): Promise<void> {
  const ended = started.splice(kept);
  await Promise.all(ended.map((one) => typeof one !== "string" && one()));
  for (const one of ended) {
    if (typeof one === "string") rmSync(one, { recursive: true, force: true, maxRetries: 10 });
  }
}

export const noteCrash = (error: Error): void => void crashes.push(error);

/** Fails with the first error that nobody has caught in a phone since the last call. */
export function throwCrash(): void {
  const [first] = crashes.splice(0);
  if (first) throw first;
}
