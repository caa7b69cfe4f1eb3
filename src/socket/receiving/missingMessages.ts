import { MAX_SKIPPED_KEYS } from "@/crypto/ratchet";
import { perProfile } from "@/db/local";

/**
 * A session keeps the keys of a limited number of messages that were passed over. This counts those
 * of the last minutes, so that a further gap doesn't push out keys whose messages are on their way.
 * What is missing for longer was mostly never sent.
 */

const EXPECTED_MS = 10 * 60_000;

/** By sender. */
const missing = perProfile(() => new Map<string, { count: number; changedAt: number }>());

function countOf(senderId: string): number {
  const { count, changedAt } = missing().get(senderId) ?? { count: 0, changedAt: 0 };
  return Date.now() - changedAt < EXPECTED_MS ? count : 0;
}

/** How many more messages can be passed over. */
export const roomForMissing = (senderId: string): number =>
  Math.max(0, MAX_SKIPPED_KEYS - countOf(senderId));

/** `change`: how many a message passed over; -1 when it was missing itself. */
export function noteMissing(senderId: string, change: number): void {
  if (change === 0) return;
  const count = Math.min(MAX_SKIPPED_KEYS, Math.max(0, countOf(senderId) + change));
  if (count > 0) missing().set(senderId, { count, changedAt: Date.now() });
  else missing().delete(senderId);
}

/** They were waited for, and didn't come. */
export const giveUpMissing = (senderId: string): void => void missing().delete(senderId);
