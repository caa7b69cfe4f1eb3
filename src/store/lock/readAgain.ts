import { pause } from "@/utils/pause";

const PAUSES_MS = [150, 400, 1_000];

/** A secure store that fails for a moment says nothing about the PIN. */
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
