/*
 * Holds reading and pruning to one answer on when a group call has gone stale, just inside and at
 * the limit.
 */
import { expect, test } from "vitest";
import { CALL_STALE_MS, useActiveCalls } from "./activeCalls";

test("a call that nobody announces any more goes, whatever becomes of the clock", () => {
  const { upsert, getFresh, prune } = useActiveCalls.getState();
  const lastHeartbeat = 1_700_000_000_000;
  const call = {
    callId: "1",
    groupId: "group_1",
    initiator: null,
    participants: [],
    lastHeartbeat,
  };
  // The age counts without its sign: at a limit of 45 000 ms, a clock put back by 1 000 keeps the
  // call and one put back by 45 000 drops it.
  for (const [laterMs, isThere] of [
    [CALL_STALE_MS - 1, true],
    [CALL_STALE_MS, false],
    [-1_000, true],
    [-CALL_STALE_MS, false],
  ] as const) {
    // Stored anew in each round, since the round before may have pruned it.
    upsert(call);
    const now = lastHeartbeat + laterMs;
    expect(getFresh("group_1", now) !== null).toBe(isThere);
    prune(now);
    expect("group_1" in useActiveCalls.getState().calls).toBe(isThere);
  }
});
