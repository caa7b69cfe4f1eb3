import { HOUR_MS } from "@/utils/durations";
import { relayNow, relayTimeToldAt } from "./relayClock";

/**
 * What has a timer goes by the phone's clock, unless that is days ahead: whoever puts it there, be it
 * for a moment, doesn't lose what still has time.
 */

/** More than clocks that go by another time zone are off. */
export const WRONG_DATE_MS = 36 * HOUR_MS;
/** After so long without a relay, a jump by days is taken for a long sleep of the phone. */
const DOUBT_MS = 60_000;

const startOfPhone = (): number => Date.now() - performance.now();
let knownStart = startOfPhone();
/** A jump that no relay has confirmed yet. `since`: by `performance.now`. */
let doubt: { jumpMs: number; since: number } | null = null;

export interface ExpiryClock {
  now: number;
  /** The same, unless the clock is days ahead. Then it holds for what was there before. */
  present: number;
}

export function expiryClock(): ExpiryClock {
  const now = Date.now();
  const running = performance.now();
  const jumpMs = startOfPhone() - knownStart;
  knownStart += jumpMs;
  if (doubt || jumpMs > WRONG_DATE_MS) {
    doubt = { jumpMs: (doubt?.jumpMs ?? 0) + jumpMs, since: doubt?.since ?? running };
    const isOver = relayTimeToldAt() >= doubt.since || running - doubt.since > DOUBT_MS;
    if (isOver || doubt.jumpMs < WRONG_DATE_MS) doubt = null;
  }
  const present = doubt ? now - doubt.jumpMs : relayNow();
  return { now, present: now - present > WRONG_DATE_MS ? present : now };
}

interface Lasting {
  expiresAt?: number | null;
  /** What was made since the clock is wrong has its end by that clock. */
  createdAt: number;
}

export const hasExpired = ({ expiresAt, createdAt }: Lasting, clock = expiryClock()): boolean =>
  expiresAt != null &&
  expiresAt <= (createdAt - clock.present < WRONG_DATE_MS ? clock.present : clock.now);

/** The same in SQL, for a row with these two columns. */
export function hasExpiredSql(): string {
  const { now, present } = expiryClock();
  if (present === now) return `expires_at <= ${now}`;
  const border = present + WRONG_DATE_MS;
  const end = `CASE WHEN created_at < ${border} THEN ${present} ELSE ${now} END`;
  return `(expires_at <= ${now} AND expires_at <= ${end})`; // the first part has an index
}
