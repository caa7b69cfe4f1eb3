import { perProfile } from "@/db/local";
import { interruptible } from "@/platform/time/interruption";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";

/**
 * To answer the opening of a session takes as long as reading dozens of texts, and nobody needs many.
 * Whoever opens one after another has to wait after each.
 */

const MANY = 10;
const WITHIN_MS = 60_000;
const REST_MS = 500;

interface Openings {
  /** When the latest ones were answered, by `performance.now`. */
  times: readonly number[];
  /** Messages that have to wait. */
  waiting: number;
}

/** By sender. */
const openings = perProfile(() => new Map<string, Openings>());

function openingsOf(senderId: string): Openings {
  const own = openings().get(senderId) ?? { times: [], waiting: 0 };
  openings().set(senderId, own);
  return own;
}

export function noteOpening(senderId: string): void {
  const own = openingsOf(senderId);
  own.times = [...own.times, performance.now()].slice(-MANY - 1);
}

function restMsOf({ times }: Openings): number {
  const [first = 0] = times;
  const last = times.at(-1) ?? 0;
  if (times.length <= MANY || last - first > WITHIN_MS) return 0;
  return Math.max(0, last + REST_MS - performance.now());
}

/** Whether the sender's next message has to wait; also for those before it, which come first. */
export function mustRest(senderId: string): boolean {
  const own = openingsOf(senderId);
  return own.waiting > 0 || restMsOf(own) > 0;
}

/**
 * The session is free meanwhile: what is to be sent to that person, and all that leaves with it, doesn't
 * wait. By a plain timer: in the background it may take until the app returns.
 */
export async function afterRest<T>(senderId: string, read: () => Promise<T>): Promise<T> {
  const own = openingsOf(senderId);
  own.waiting += 1;
  try {
    return await inTurn(locks.restOf(senderId), async () => {
      const restMs = restMsOf(own);
      if (restMs > 0) {
        await interruptible(() => new Promise((resolve) => void setTimeout(resolve, restMs)));
      }
      return read();
    });
  } finally {
    own.waiting -= 1;
  }
}
