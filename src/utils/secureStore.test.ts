/*
 * Checks the secure store's wrapper against the platform's store, with a fault switched on to make
 * it hang, and the logger's threshold.
 */
import { afterEach, expect, test, vi } from "vitest";
import { setFault } from "@/platform/faults";
import { getLogLevel, logger, setLogLevel } from "./logger";
import { ss } from "./secureStore";

afterEach(() => {
  setFault("secureStore", null);
  vi.useRealTimers();
});

test("items are kept, replaced and deleted", async () => {
  expect(await ss.get("orvel.a")).toBeNull();
  await ss.set("orvel.a", "1");
  await ss.set("orvel.a", "2");
  expect(await ss.get("orvel.a")).toBe("2");
  await ss.delete("orvel.a");
  // Deleting an item that is already gone must not fail.
  await ss.delete("orvel.a");
  expect(await ss.get("orvel.a")).toBeNull();
});

test("a call that hangs fails after five seconds, and the next one can start at once", async () => {
  vi.useFakeTimers();
  setFault("secureStore", "hang");
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const hanging = expect(ss.get("orvel.a")).rejects.toThrow("SecureStore.get timed out");
  await vi.advanceTimersByTimeAsync(5_000);
  await hanging;
  setFault("secureStore", null);
  expect(await ss.get("orvel.a")).toBeNull();
});

test("the logger is silent, and writes errors only when it is told to", () => {
  const written = vi.spyOn(console, "error").mockImplementation(() => {});
  logger.error("no");
  expect(getLogLevel()).toBe("silent");
  setLogLevel("debug");
  logger.warn("no");
  logger.error("yes", 1);
  setLogLevel("silent");
  // One exact list covers both sides: the first error and the warning left no call, and "yes" came
  // with its argument.
  expect(written.mock.calls).toEqual([["yes", 1]]);
});
