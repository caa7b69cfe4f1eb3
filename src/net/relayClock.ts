import { isNumber, parseJson, parseRecord, wholeTime } from "@/utils/json";
import { ss } from "@/utils/secureStore";

/**
 * The relays' time. A signed request counts for half a minute of it, mailboxes change with its days,
 * and clocks of phones are often wrong by more; what a relay answers over Tor has no date beside it.
 */

const ITEM = "orvel.relayClock.v1";

let aheadMs = 0;
/** A relay has told it or gone by it, and no change of the clock since makes that doubtful. */
let isKnown = false;
let toldAt = Number.NEGATIVE_INFINITY;

/** Of a time on this phone's clock. */
export const inRelayTime = (timeMs: number): number => timeMs + aheadMs;
/** The other way round. */
export const inOwnTime = (relayTimeMs: number): number => relayTimeMs - aheadMs;
export const relayNow = (): number => inRelayTime(Date.now());

/** Null unless a relay has confirmed it, and for a clock that was set since, which nobody may have noticed. */
export const knownRelayTime = (): number | null =>
  isKnown && (isClockOf(knownStart) || isClockOf(startWhenTold)) ? relayNow() : null;

/** When a relay last did either, by `performance.now`. */
export const relayTimeToldAt = (): number => toldAt;

/** A relay has taken a request that was signed by it. */
export function confirmRelayTime(): void {
  isKnown = true;
  toldAt = performance.now();
}

const listeners = new Set<() => void>();

/** Called when another relay time is assumed than before. */
export function onRelayTimeChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function assume(nextAheadMs: number): boolean {
  if (nextAheadMs === aheadMs) return false;
  aheadMs = nextAheadMs;
  void ss.set(ITEM, String(aheadMs)).catch(() => {});
  for (const listener of [...listeners]) listener();
  return true;
}

/**
 * For a start: a clock that was wrong when the app ended mostly still is, and mail comes before a relay
 * tells its time. Dated otherwise than before, it would stand above older texts or below newer ones.
 */
export async function recallRelayTime(): Promise<void> {
  const stored = parseJson((await ss.get(ITEM)) ?? "");
  if (isNumber(stored) && aheadMs === 0 && !isKnown) assume(stored);
}

/**
 * What the refusal of a signed request says. Null for any other refusal, and for a time that no calendar
 * has: the versions that are made of it could never be followed by a newer one.
 */
export function toldRelayTime(refusal: string): number | null {
  const { error, now } = parseRecord(refusal) ?? {};
  return error === "stale_signature" ? wholeTime(now) : null;
}

/** From the refusal of a signed request. False when that names no other time than the one we had. */
export function learnRelayTime(refusal: string): boolean {
  const now = toldRelayTime(refusal);
  if (now === null) return false;
  confirmRelayTime();
  startWhenTold = startOfPhone();
  return assume(now - Date.now());
}

/** Clocks are corrected by less all the time. */
const NOTICED_MS = 10_000;

/** Changes when somebody sets the clock, and also with each sleep of the phone, which nothing else counts. */
const startOfPhone = (): number => Math.round(Date.now() - performance.now());
let knownStart = startOfPhone();
/** By the clock for which `aheadMs` holds: a relay may tell its time before anybody has looked here. */
let startWhenTold = knownStart;
const isClockOf = (start: number): boolean => Math.abs(startOfPhone() - start) < NOTICED_MS;

/**
 * True when the clock may have been set since the last call. Nothing but a hand puts it back, and then
 * the relay's time can be guessed from that. Put forward, it looks as after a sleep.
 */
export function lookForSetClock(): boolean {
  if (isClockOf(knownStart)) return false;
  const start = startOfPhone();
  const changeMs = start - startWhenTold;
  knownStart = start;
  startWhenTold = start;
  if (Math.abs(changeMs) < NOTICED_MS) return true;
  const guess = aheadMs - changeMs;
  // Back from ahead to the present, it is right again. Else a sleep makes the guess too early.
  isKnown &&= changeMs < 0 && guess < NOTICED_MS;
  if (changeMs < 0) assume(guess);
  return true;
}
