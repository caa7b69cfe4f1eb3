import { perProfile } from "@/db/local";

/**
 * Who rings again at each refusal, or hangs up before there can be one, would cover the app, and with it
 * the way to block them.
 */

const WITHIN_MS = 60_000;
const QUIET_MS = 5 * 60_000;
const MAX_RINGS = 5;

interface Refusal {
  /** Epoch ms. */
  at: number;
  /** Another one came shortly before. */
  isRepeated: boolean;
}

/** By contact: the latest one that the user has given by hand. */
const refusals = perProfile(() => new Map<string, Refusal>());
/** By contact: when it last rang without an answer, epoch ms, the latest last. */
const rings = perProfile(() => new Map<string, readonly number[]>());

const isWithin = (at: number, withinMs: number): boolean => Math.abs(Date.now() - at) < withinMs;

function hasRefused(contactId: string, withinMs: number): boolean {
  const last = refusals().get(contactId);
  return last !== undefined && isWithin(last.at, withinMs);
}

export const noteRefusal = (contactId: string): void =>
  void refusals().set(contactId, {
    at: Date.now(),
    isRepeated: hasRefused(contactId, WITHIN_MS),
  });

export const noteRing = (contactId: string): void =>
  void rings().set(contactId, [...(rings().get(contactId) ?? []), Date.now()].slice(-MAX_RINGS));

function hasRungTooOften(contactId: string): boolean {
  const times = rings().get(contactId) ?? [];
  const [first = 0] = times;
  const last = times.at(-1) ?? 0;
  return times.length === MAX_RINGS && last - first < WITHIN_MS && isWithin(last, QUIET_MS);
}

export const isQuiet = (contactId: string): boolean =>
  hasRungTooOften(contactId) ||
  (refusals().get(contactId)?.isRepeated === true && hasRefused(contactId, QUIET_MS));

/** The user calls them, and they may call back; or talks with them. */
export function forgetRefusals(contactId: string): void {
  refusals().delete(contactId);
  rings().delete(contactId);
}
