import { CALL_STALE_MS } from "@/store/activeCalls";

/** What is remembered of the latest calls, also once they are shown no more. */
const MAX_REMEMBERED = 256;

function remember<Value>() {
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
export const starters = remember<string>();

const RETURNS_AFTER_MS = 10_000;
const endings = remember<{ by: string; at: number }>();

export function finishCall(callId: string, by: string): void {
  endings.set(callId, { by, at: Date.now() });
  starters.delete(callId);
}

/**
 * Heartbeats that were still under way bring no call back. But whoever ended it may have had no right
 * to: it runs as long as others announce it, and that member isn't believed again.
 */
export function isFinished(callId: string, announcedBy: string): boolean {
  const end = endings.get(callId);
  if (!end) return false;
  return end.by === announcedBy || Math.abs(Date.now() - end.at) < RETURNS_AFTER_MS;
}
