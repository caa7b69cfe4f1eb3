import { DAY_MS } from "@/utils/durations";

/**
 * Prekeys are made in sets: set n has the signed prekey n, a post-quantum one, and the next 100
 * one-time prekeys. No id is ever used for a second key, so that a first message that waited while
 * newer sets were published still finds the keys it was made for.
 */

export const OPK_COUNT = 100;
/** Older sets whose secrets stay, beside the one that was in use until now. */
const KEPT_SETS = 4;

/** Before the next set is sent, after one, two … whose answers got lost. */
const FIRST_WAIT_MS = 60_000;
const WAIT_FACTOR = 6;

export const nextSetId = (...usedIds: (number | null | undefined)[]): number =>
  Math.max(0, ...usedIds.map((id) => id ?? 0)) + 1;

export const firstOpkId = (setId: number): number => OPK_COUNT * (setId - 1) + 1;

export const setOfOpk = (opkId: number): number => Math.ceil(opkId / OPK_COUNT);

/** A relay hands out the one-time prekeys of a set that it accepted: they can't be offered anew. */
export const mayPublish = (setId: number, acceptedSetId: number | null): boolean =>
  acceptedSetId === null || setId > acceptedSetId;

/** The oldest set to keep once a relay has accepted a newer one than `acceptedBefore`. */
export const oldestKeptSet = (acceptedBefore: number | null): number =>
  Math.max(1, (acceptedBefore ?? 0) - KEPT_SETS);

/** `sentAt`: of the sets without an answer since the last accepted one. */
export function waitForNextSet(sentAt: readonly number[], now: number): number {
  if (sentAt.length === 0) return 0;
  const waitMs = Math.min(DAY_MS, FIRST_WAIT_MS * WAIT_FACTOR ** (sentAt.length - 1));
  const waitedMs = now - Math.max(...sentAt);
  return waitedMs < 0 ? 0 : Math.max(0, waitMs - waitedMs); // the clock was put back
}
