/*
 * Runs the hook against a mocked synchronisation and fake timers, so the time limit passes without
 * a real wait. Covers a double pull, a hang and a missing identity.
 */
import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { syncNow } from "@/socket/client";
import { SYNC_REFRESH_MAX_MS, useSyncRefresh } from "./useSyncRefresh";

vi.mock("@/socket/client", () => ({ syncNow: vi.fn() }));

type Identity = Parameters<typeof syncNow>[0];
const identity = { orvelId: "me" } as Identity;
const sync = vi.mocked(syncNow);

beforeEach(() => {
  vi.useFakeTimers();
  // Also drops the promise that never settles, which the hanging test leaves behind, and the calls
  // counted so far.
  sync.mockReset().mockResolvedValue(undefined);
});
afterEach(() => void vi.useRealTimers());

test("a pull runs one synchronisation with the loader, whose failure is ignored", async () => {
  const load = vi.fn(() => Promise.reject(new Error("no feed")));
  const { result } = renderHook(() => useSyncRefresh(identity, load));
  // Both pulls come before `refreshing` is drawn as true, so the state alone couldn't stop the
  // second.
  act(() => {
    result.current.onRefresh();
    result.current.onRefresh();
  });
  expect(result.current.refreshing).toBe(true);
  // Lets the promises settle; no fake time has to pass for that.
  await act(async () => {});
  expect(result.current.refreshing).toBe(false);
  expect(sync).toHaveBeenCalledExactlyOnceWith(identity);
  expect(load).toHaveBeenCalledOnce();
});

test("a synchronisation that hangs gives way to the next pull", async () => {
  // Never settles, so only the limit of 15,000 ms can end this round.
  sync.mockReturnValue(new Promise(() => {}));
  const { result } = renderHook(() => useSyncRefresh(identity));
  act(() => void result.current.onRefresh());
  await act(() => vi.advanceTimersByTimeAsync(SYNC_REFRESH_MAX_MS));
  expect(result.current.refreshing).toBe(false);
  act(() => void result.current.onRefresh());
  expect(sync).toHaveBeenCalledTimes(2);
});

test("without an identity nothing happens", () => {
  const { result } = renderHook(() => useSyncRefresh(null));
  act(() => void result.current.onRefresh());
  expect(result.current.refreshing).toBe(false);
  expect(sync).not.toHaveBeenCalled();
});
