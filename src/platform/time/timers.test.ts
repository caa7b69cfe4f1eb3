/*
 * Exercises `giveUpAfter` and `runAt` on a faked clock. Advancing the timers runs callbacks,
 * whereas `sleep` moves the date alone. The tests share the mock `run`, so its calls are cleared
 * before each.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { moveApp } from "../appState/index.node";
import { giveUpAfter, lookAtClock, runAt } from "./timers";

const HOUR_MS = 3_600_000;
const run = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  run.mockClear();
});
afterEach(() => void vi.useRealTimers());

const returnToApp = () => {
  moveApp("background");
  moveApp("active");
};
/** No timer counts it. */
const sleep = (ms: number) => vi.setSystemTime(Date.now() + ms);

test("a limit runs out once, and begins anew after an absence or a sleep", () => {
  giveUpAfter(10_000, run);
  const callOff = giveUpAfter(10_000, run);
  vi.advanceTimersByTime(9_000);
  returnToApp();
  callOff();
  vi.advanceTimersByTime(9_000);
  sleep(HOUR_MS);
  // Of the limit begun on the return 1,000 ms are left. Its timer then finds the clock an hour
  // late and begins 10,000 ms anew, so 10,999 is one short of the end.
  vi.advanceTimersByTime(10_999);
  expect(run).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  returnToApp();
  vi.advanceTimersByTime(HOUR_MS);
  expect(run).toHaveBeenCalledTimes(1);
});

test.each([
  ["on the return", returnToApp],
  ["when something wakes the app", lookAtClock],
  ["a minute after a sleep that nobody has noticed", () => vi.advanceTimersByTime(60_000)],
])("what has a date follows the clock: %s", (_, wake) => {
  runAt(Date.now() + 8 * HOUR_MS, run);
  const callOff = runAt(Date.now() + 8 * HOUR_MS, run);
  vi.advanceTimersByTime(HOUR_MS);
  sleep(6 * HOUR_MS);
  wake();
  callOff();
  expect(run).not.toHaveBeenCalled();
  // One hour of timers and six of sleep have passed, so this hour brings the date eight hours on.
  sleep(HOUR_MS);
  wake();
  returnToApp();
  vi.advanceTimersByTime(HOUR_MS);
  expect(run).toHaveBeenCalledTimes(1);
});

test("what is due already still waits for its caller to end", () => {
  runAt(Date.now() - 1, run);
  expect(run).not.toHaveBeenCalled();
  vi.advanceTimersByTime(0);
  expect(run).toHaveBeenCalledTimes(1);
});
