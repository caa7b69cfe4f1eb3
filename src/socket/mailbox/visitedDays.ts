import { epochFor } from "@/net/mailboxId";

/**
 * The day to note once the mailboxes of all days up to `today` were emptied. Nothing that is noted can be
 * taken back when a relay has lied about the day: null where the phone's date is another one, and then the
 * mailboxes of the last month are visited again.
 */
export function visitedUntil(today: number): number | null {
  const ownToday = epochFor(Date.now());
  return Math.abs(today - ownToday) > 1 ? null : Math.min(today, ownToday);
}
