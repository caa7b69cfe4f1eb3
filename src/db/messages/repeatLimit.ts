import { DAY_MS } from "@/utils/durations";
import { perProfile } from "../perProfile";

/**
 * Far more often than relays and phones lose one text. Whoever asks for everything again and again would
 * cost us without end.
 */
const MAX_REPEATS_A_DAY = 10;

const today = perProfile(() => ({ since: 0, counts: new Map<string, number>() }));

/** Counts what is sent to a peer once more. False when it has gone there often enough for today. */
export function mayRepeat(peerId: string, id: string): boolean {
  const own = today();
  if (Math.abs(Date.now() - own.since) >= DAY_MS) {
    own.since = Date.now();
    own.counts.clear();
  }
  const name = `${peerId} ${id}`;
  const count = own.counts.get(name) ?? 0;
  own.counts.set(name, count + 1);
  return count < MAX_REPEATS_A_DAY;
}
