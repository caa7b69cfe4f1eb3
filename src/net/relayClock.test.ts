/*
 * Sets the clock back twice under one relay time, noticed first by the relay's answer and then by
 * `lookForSetClock`, and expects the relay's time to stand still.
 */
import { expect, test, vi } from "vitest";
import { knownRelayTime, learnRelayTime, lookForSetClock, relayNow } from "./relayClock";

const HOUR_MS = 3_600_000;

const tell = (now: number) => learnRelayTime(JSON.stringify({ error: "stale_signature", now }));

test("a clock that is put back doesn't change the relay's time, whoever notices it first", () => {
  const right = Date.now();
  const clock = vi.spyOn(Date, "now").mockReturnValue(right);
  tell(right);
  clock.mockReturnValue(right - 4 * HOUR_MS);
  tell(right);
  expect(lookForSetClock()).toBe(true);
  expect(relayNow()).toBe(right);
  // Two more hours back: `aheadMs` goes from 4 to 6 hours by a guess.
  clock.mockReturnValue(right - 6 * HOUR_MS);
  expect(knownRelayTime()).toBeNull();
  expect(lookForSetClock()).toBe(true);
  expect(Math.abs(relayNow() - right)).toBeLessThan(HOUR_MS);
});
