/*
 * Checks that a pause still ends while the app is in the background, and how much processor time
 * the wait costs. Real waits come from Node's promise timers, which go on while the global
 * `setTimeout` is faked and stands still.
 */
import { setTimeout as rest } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { moveApp } from "../appState/index.node";
import { headlessTasks, startHeadlessTask } from "../headlessTasks/index.node";
import { pause } from "./pause";

afterEach(() => {
  moveApp("active");
  vi.useRealTimers();
});

/** What they take of a core, from 0 to 1, and for how long. */
async function costOf(work: () => Promise<unknown>) {
  const begun = performance.now();
  const before = process.cpuUsage();
  await work();
  const { user, system } = process.cpuUsage(before);
  const tookMs = performance.now() - begun;
  // `cpuUsage` counts microseconds, so 40,000 of them over 500 ms make 40 / 500, a share of 0.08.
  return { tookMs, share: (user + system) / 1_000 / tookMs };
}

test("a pause that the app is left in ends in time, though no timer runs", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const begun = performance.now();
  const paused = pause(80);
  moveApp("background");
  await paused;
  await pause(20);
  expect(performance.now() - begun).toBeGreaterThanOrEqual(100);
});

test("where the system has begun some work, a pause rests, and still ends in time", async () => {
  const PAUSE_MS = 4_000;
  headlessTasks.register("rest", () => pause(PAUSE_MS));
  moveApp("background");
  const isLate = vi.fn();
  void rest(PAUSE_MS + 1_000).then(isLate);
  const { tookMs, share } = await costOf(() => startHeadlessTask("rest"));
  expect(tookMs).toBeGreaterThan(PAUSE_MS - 2);
  expect(isLate).not.toHaveBeenCalled(); // a busy machine holds up both
  expect(share).toBeLessThan(0.02);
});

test("a long pause without timers rests until the system wakes the app", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  const isOver = vi.fn();
  const paused = pause(10_000).then(isOver);
  moveApp("background");
  const { share } = await costOf(() => rest(500));
  expect(share).toBeLessThan(0.1);
  // Only `Date` jumps. `performance.now` stays real, so the pause's own watch still sees more than
  // nine seconds left, and it is the date handed to `runAt` that ends the pause once the task
  // makes it look.
  vi.setSystemTime(Date.now() + 10_000);
  await rest(10);
  expect(isOver).not.toHaveBeenCalled();
  headlessTasks.register("wake", async () => {});
  await startHeadlessTask("wake");
  await paused;
});
