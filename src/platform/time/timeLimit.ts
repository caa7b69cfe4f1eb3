import { giveUpAfter } from "./timers";

export class TimeLimitError extends Error {
  override name = "TimeLimitError";
}

/** Fails with `message` when the work takes longer. The work itself goes on. */
export async function withTimeLimit<T>(
  limitMs: number,
  message: string,
  work: () => Promise<T>,
): Promise<T> {
  let callOff = () => {};
  const limit = new Promise<never>((_, reject) => {
    callOff = giveUpAfter(limitMs, () => reject(new TimeLimitError(message)));
  });
  try {
    return await Promise.race([work(), limit]);
  } finally {
    callOff();
  }
}
