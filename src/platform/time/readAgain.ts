import { pause } from "./pause";

const PAUSES_MS = [150, 400, 1_000];

/** For the secure store, which may fail for a moment. */
export async function readAgain<T>(read: () => Promise<T>): Promise<T> {
  for (const pauseMs of PAUSES_MS) {
    try {
      return await read();
    } catch {
      await pause(pauseMs);
    }
  }
  return read();
}
