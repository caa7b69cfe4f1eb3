import { PATIENCE_MS } from "../patience.mjs";

const INTERVAL_MS = 10;

/**
 * Repeats `read` until it gives something true, and returns that. A failure, of an `expect` too,
 * counts as "not yet".
 */
export async function until<T>(
  read: () => T | Promise<T>,
  limitMs = PATIENCE_MS,
): Promise<Exclude<T, null | undefined | false | 0 | "">> {
  const caller = new Error(`waited ${limitMs / 1000} s for ${read}`);
  Error.captureStackTrace(caller, until); // points to the test
  const end = Date.now() + limitMs;
  for (;;) {
    let failure: unknown = null;
    const value = await Promise.resolve()
      .then(read)
      .catch((error: unknown) => {
        failure = error;
      });
    if (value) return value as Exclude<T, null | undefined | false | 0 | "">;
    if (Date.now() > end) {
      caller.cause = failure ?? value;
      throw caller;
    }
    await new Promise((resolve) => setTimeout(resolve, INTERVAL_MS));
  }
}
