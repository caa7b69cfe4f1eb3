import { readStoredList, updateStoredList } from "@/platform/secureStore/storedList";
import { CALL_STALE_MS } from "@/store/activeCalls";
import { isText } from "@/utils/json";

/** What is remembered of the latest calls, also once they are shown no more. */
const MAX_REMEMBERED = 256;

export function remember<Value>() {
  const calls = new Map<string, Value>();
  return {
    get: (callId: string) => calls.get(callId),
    set(callId: string, value: Value): void {
      calls.set(callId, value);
      const [oldest] = calls.keys();
      if (calls.size > MAX_REMEMBERED && oldest) calls.delete(oldest);
    },
    delete: (callId: string) => void calls.delete(callId),
  };
}

/** The user knows of them: no notification follows. */
export const notifiedCalls = remember<true>();

/** A call wakes a closed app again and again, each time in a process that remembers nothing. */
const NOTIFIED_ITEM = "orvel.notifiedCalls.v1";
const MAX_NOTIFIED = 8;

/** In this process or an earlier one. */
export const wasNotified = (callId: string): Promise<boolean> =>
  readStoredList(NOTIFIED_ITEM, isText).then(
    (callIds) => callIds.includes(callId),
    () => false,
  );

export const keepNotified = (callId: string): Promise<unknown> =>
  updateStoredList(NOTIFIED_ITEM, isText, (callIds) => [...callIds, callId].slice(-MAX_NOTIFIED));

const keyOf = (groupId: string, memberId: string): string => `${groupId} ${memberId}`;

const NOTICE_EVERY_MS = 60_000;
/** Epoch ms, by group and member. */
const notices = remember<number>();

/** One member can invent any number of calls. For a real one the next heartbeat notifies. */
export function mayNotify(groupId: string, memberId: string): boolean {
  const key = keyOf(groupId, memberId);
  if (Math.abs(Date.now() - (notices.get(key) ?? 0)) < NOTICE_EVERY_MS) return false;
  notices.set(key, Date.now());
  return true;
}

/** Lists of participants can be invented. So each member counts for one call: its own latest. */
const ownCalls = remember<{ callId: string; at: number }>();

export function noteOwnCall(
  groupId: string,
  memberId: string,
  callId: string,
  isIn: boolean,
): void {
  const key = keyOf(groupId, memberId);
  if (isIn) ownCalls.set(key, { callId, at: Date.now() });
  else if (ownCalls.get(key)?.callId === callId) ownCalls.delete(key);
}

/** Those who have lately said themselves that they are in the call. */
export const confirmedIn = (
  { callId, groupId }: { callId: string; groupId: string },
  memberIds: readonly string[],
): string[] =>
  memberIds.filter((memberId) => {
    const own = ownCalls.get(keyOf(groupId, memberId));
    return own?.callId === callId && Math.abs(Date.now() - own.at) < CALL_STALE_MS;
  });

/** Whoever was named first. Anybody can claim it later. */
export const starters = remember<string | null>();

/** Calls that somebody who may begin one has announced. */
export const allowedCalls = remember<true>();

const RETURNS_AFTER_MS = 10_000;

interface Ending {
  by: string;
  /** When it was announced all the same: for the first time, and for the last, epoch ms. */
  heard: { since: number; last: number } | null;
}
const endings = remember<Ending>();

export function finishCall(callId: string, by: string): void {
  endings.set(callId, { by, heard: null });
  starters.delete(callId);
}

export const hasFinished = (callId: string, memberId: string): boolean =>
  endings.get(callId)?.by === memberId;

/**
 * Neither heartbeats that were still under way nor somebody who hasn't heard of the end bring a call
 * back. But whoever ended it may have had no right to: it runs if others go on announcing it, and that
 * member isn't believed again.
 */
export function isFinished(callId: string, announcedBy: string): boolean {
  const end = endings.get(callId);
  if (!end) return false;
  if (end.by === announcedBy) return true;
  const now = Date.now();
  const isGoingOn = end.heard && Math.abs(now - end.heard.last) < CALL_STALE_MS;
  end.heard = { since: isGoingOn && end.heard ? end.heard.since : now, last: now };
  return Math.abs(now - end.heard.since) < RETURNS_AFTER_MS;
}
