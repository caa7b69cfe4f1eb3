import { create } from "zustand";

/** Runs in one of the user's groups, without this phone. */
export interface ActiveGroupCall {
  callId: string;
  groupId: string;
  /** Null: the call goes on without that one. */
  initiator: string | null;
  /** As the last heartbeat has listed them. */
  participants: string[];
  /** Epoch ms; when it came. */
  lastHeartbeat: number;
}

interface ActiveCallsState {
  /** By group. */
  calls: Record<string, ActiveGroupCall>;
  upsert(call: ActiveGroupCall): void;
  remove(groupId: string): void;
  prune(now: number): void;
  getFresh(groupId: string, now: number): ActiveGroupCall | null;
}

/** Two heartbeats have failed to come. */
export const CALL_STALE_MS = 45_000;

/** False also once the clock was put back: the next heartbeat tells. */
export const isFresh = ({ lastHeartbeat }: ActiveGroupCall, now: number): boolean =>
  Math.abs(now - lastHeartbeat) < CALL_STALE_MS;

export const useActiveCalls = create<ActiveCallsState>()((set, get) => {
  const keep = (isKept: (call: ActiveGroupCall) => boolean) => {
    const all = Object.values(get().calls);
    const kept = all.filter(isKept);
    if (kept.length === all.length) return;
    set({ calls: Object.fromEntries(kept.map((call) => [call.groupId, call])) });
  };
  return {
    calls: {},
    upsert: (call) => set(({ calls }) => ({ calls: { ...calls, [call.groupId]: call } })),
    remove: (groupId) => keep((call) => call.groupId !== groupId),
    prune: (now) => keep((call) => isFresh(call, now)),
    getFresh: (groupId, now) => {
      const call = get().calls[groupId];
      return call && isFresh(call, now) ? call : null;
    },
  };
});
