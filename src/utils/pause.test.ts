/*
 * Checks that a pause keeps its length while the app is in the background, where it has to watch
 * the clock.
 */
import { afterEach, expect, test, vi } from "vitest";
import { moveApp } from "@/platform/appState/index.node";
import { pause } from "./pause";

afterEach(() => {
  moveApp("active");
  vi.useRealTimers();
});

test("a pause that the app is left in ends in time, though no timer runs", async () => {
  // Faked and never advanced, these timers can't fire, while `performance.now()` stays real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const begun = performance.now();
  const paused = pause(80);
  moveApp("background");
  await paused;
  // This one begins in the background already, without a change of state to wake it.
  await pause(20);
  expect(performance.now() - begun).toBeGreaterThanOrEqual(100);
});
