/*
 * Counts how often a handler is called and whether the relay gets its acknowledgement, with fake
 * timers in place of the real pauses. A handler that throws is tried again later, while one that
 * answers "retry" is done after a single call and nothing is acknowledged.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ReceiveOutcome } from "@/types/wire";
import { deliver } from "./delivery";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const begin = async (id: string, handler: () => Promise<ReceiveOutcome>, ciphertext = "") => {
  const acknowledge = vi.fn();
  await deliver({ envelope: { id, to: "", nonce: "", ciphertext }, handler, acknowledge });
  return acknowledge;
};
const failing = () => vi.fn<() => Promise<ReceiveOutcome>>().mockRejectedValue(new Error("full"));

test("what failed for a passing reason is tried again, with growing pauses, until it is taken", async () => {
  const handler = failing();
  const acknowledge = await begin("one", handler);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(handler).toHaveBeenCalledTimes(5); // at 0, 2, 6, 14 and 30 s
  handler.mockResolvedValue("persisted");
  expect(acknowledge).not.toHaveBeenCalled();
  // The sixth try is due at 62 s. The hour has room for more, so exactly six calls also show that
  // a taken envelope is not tried again.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(handler).toHaveBeenCalledTimes(6);
  expect(acknowledge).toHaveBeenCalledOnce();
});

test("what can't be read, or has no room, is left to the relay", async () => {
  const unreadable = vi.fn(async () => "retry" as const);
  const [large, second, small] = [failing(), failing(), failing()];
  await begin("unreadable", unreadable);
  await begin("large", large, "x".repeat(6_000_000));
  // Together with the one before, this passes the limit of ten million characters, so it is not
  // kept after its first try. The small one still fits.
  await begin("second", second, "x".repeat(6_000_000));
  await begin("small", small);
  await vi.advanceTimersByTimeAsync(2000);
  const calls = [unreadable, large, second, small].map(({ mock }) => mock.calls.length);
  expect(calls).toEqual([1, 2, 1, 2]);
});
