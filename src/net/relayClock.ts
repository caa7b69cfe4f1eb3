import { isNumber, parseRecord } from "@/utils/json";

/**
 * The relays' time. A signed request counts for half a minute of it, and clocks of phones are often
 * wrong by more; what a relay answers over Tor has no date beside it.
 */

let aheadMs = 0;

/** Of a time on this phone's clock. */
export const inRelayTime = (timeMs: number): number => timeMs + aheadMs;
/** The other way round. */
export const inOwnTime = (relayTimeMs: number): number => relayTimeMs - aheadMs;
export const relayNow = (): number => inRelayTime(Date.now());

/** From the refusal of a signed request. False when that names no other time than the one we had. */
export function learnRelayTime(refusal: string): boolean {
  const { error, now } = parseRecord(refusal) ?? {};
  if (error !== "stale_signature" || !isNumber(now)) return false;
  const before = aheadMs;
  aheadMs = now - Date.now();
  return aheadMs !== before;
}
