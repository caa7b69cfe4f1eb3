import { withTimeLimit } from "@/platform/time/timeLimit";
import type { Lock } from "@/utils/locks";
import { ownTimeOf, type ReceivedEnvelope } from "./readInSession";

/** What has arrived and isn't handled yet. */

/** Longer than a hundred texts take. Whoever waits for an answer of the network may need a minute. */
const TURN_LIMIT_MS = 5_000;
/** In all: many may hang at once, and somebody may send much that takes long. */
const WAIT_LIMIT_MS = 15_000;

export interface Arrival {
  received: ReceivedEnvelope;
  isHandled: boolean;
  /** It was tried together with others, and something failed: now each shows whether it was to blame. */
  isAlone: boolean;
  /** Ends when it is handled, or won't be now. */
  settled: Promise<void>;
  settle(): void;
}

interface Sender {
  /** In their order. */
  arrivals: Set<Arrival>;
  /** Itself waits for others. */
  isWaiting: boolean;
  /** Others have waited for it for too long. */
  isStuck: boolean;
}

/** By the lock under which the sender's messages are read. */
const senders = new Map<Lock, Sender>();

export function addArrival(lock: Lock, received: ReceivedEnvelope) {
  let settle = () => {};
  const settled = new Promise<void>((resolve) => {
    settle = resolve;
  });
  const arrival: Arrival = { received, isHandled: false, isAlone: false, settled, settle };
  const sender = senders.get(lock) ?? { arrivals: new Set(), isWaiting: false, isStuck: false };
  senders.set(lock, sender);
  sender.arrivals.add(arrival);
  return {
    arrival,
    /** Of the same sender, this one included. */
    all: sender.arrivals,
    /** It will take long: nobody waits for this sender any more. */
    letOthersPass(): void {
      sender.isStuck = true;
      firstOf(sender)?.settle();
    },
    leave(): void {
      settle();
      sender.arrivals.delete(arrival);
      if (sender.arrivals.size === 0) senders.delete(lock);
    },
  };
}

function firstOf({ arrivals }: Sender): Arrival | null {
  for (const arrival of arrivals) if (!arrival.isHandled) return arrival;
  return null;
}

const timeOf = ({ received }: Arrival): number => ownTimeOf(received.envelope);

/** The first message in hand of anybody else. */
function firstOfOthers(lock: Lock): { sender: Sender; arrival: Arrival } | null {
  let first: { sender: Sender; arrival: Arrival } | null = null;
  for (const [other, sender] of senders) {
    const arrival = other === lock || sender.isStuck ? null : firstOf(sender);
    if (!arrival || (first && timeOf(first.arrival) <= timeOf(arrival))) continue;
    first = { sender, arrival };
  }
  return first;
}

/** When that was sent; later than anything where there is none. */
export function othersGoOnAt(lock: Lock): number {
  const first = firstOfOthers(lock);
  return first ? timeOf(first.arrival) : Number.POSITIVE_INFINITY;
}

/**
 * For a message to a group. Its members are read side by side, but what others wrote before it must be
 * there first: it is stored below all that is. Everybody goes by the first message in hand, so that
 * no two wait for each other.
 */
export async function afterEarlier(lock: Lock, sentAt: number): Promise<void> {
  const own = senders.get(lock);
  const ownFirst = own && firstOf(own);
  const time = Math.min(sentAt, ownFirst ? timeOf(ownFirst) : sentAt);
  if (own) own.isWaiting = true;
  const endsAt = performance.now() + WAIT_LIMIT_MS;
  for (;;) {
    const first = firstOfOthers(lock);
    if (!first || timeOf(first.arrival) >= time) break;
    if (performance.now() >= endsAt && !first.sender.isWaiting) {
      first.sender.isStuck = true;
      continue;
    }
    await withTimeLimit(TURN_LIMIT_MS, "", () => first.arrival.settled).catch(() => {
      first.sender.isStuck = true;
    });
  }
  if (own) own.isWaiting = false;
}
