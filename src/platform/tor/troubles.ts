/** What a phone meets on its way, for tests. Plain data, so that it reaches a phone's thread. */
interface TorTroubles {
  /** From `start` until Tor is on; `start` itself ends earlier. */
  bootstrapMs: number;
  /** The progress at which the bootstrap gets stuck; 100 never does. */
  stuckAt: number;
  /** Added to every request and to every message of a lane. */
  delayMs: number;
  /** So many of the next answers (to requests or lane messages) get lost on the way back. */
  lostAnswers: number;
}

const NONE: TorTroubles = { bootstrapMs: 0, stuckAt: 100, delayMs: 0, lostAnswers: 0 };

export const troubles: TorTroubles = { ...NONE };

/** What isn't named goes well again. */
export function setTorTroubles(next: Partial<TorTroubles>): void {
  Object.assign(troubles, NONE, next);
}

export function isAnswerLost(): boolean {
  if (troubles.lostAnswers === 0) return false;
  troubles.lostAnswers--;
  return true;
}

/** Ends after the delay set for every message; at once when there is none. */
export async function delayed(): Promise<void> {
  if (troubles.delayMs > 0) await new Promise((resolve) => setTimeout(resolve, troubles.delayMs));
}
