/*
 * Checks the arithmetic of a part: how a drawn handle keeps the limits, where a start settles, and
 * how times are written.
 */
import { expect, test } from "vitest";
import { firstPart, moveHandle, startWhereFilmBegins, timeText } from "./part";

/**
 * `firstPart` makes 0 to 90 of these, which is where the drags below begin.
 */
const LIMITS = { durationS: 200, maxS: 90 };

// An end at 150 pulls the start to 150 - 90 = 60. A start at 89.5 stops at 89, to leave one
// second.
test.each([
  ["start", 20, [20, 90]],
  ["start", 89.5, [89, 90]],
  ["start", -5, [0, 90]],
  ["end", 150, [60, 150]],
  ["end", 500, [110, 200]],
  ["end", 0, [0, 1]],
] as const)("drawing the %s to %d s", (handle, toS, [startS, endS]) => {
  expect(moveHandle(firstPart(200, 90), handle, toS, LIMITS)).toEqual({ startS, endS });
});

// 50 to 180 would be 130 s, so the end comes along to 50 + 90.
test("a part that is drawn towards the front stays within the limit", () => {
  expect(moveHandle({ startS: 100, endS: 180 }, "start", 50, LIMITS)).toEqual({
    startS: 50,
    endS: 140,
  });
});

// In the fourth row, 10 to 10.5 would leave half a second, hence the way back to 0.
test.each([
  ["stays when a film can begin soon", [3, 60], [0, 4], [3, 60]],
  ["goes to the next place in the part", [3, 60], [0, 10], [10, 60]],
  ["goes back when the next place is outside", [3, 4], [0, 4], [0, 4]],
  ["goes back when too little would be left", [3, 10.5], [0, 10], [0, 10.5]],
  [
    "goes back when no place follows, as far as the part may reach",
    [150, 200],
    [100, null],
    [100, 190],
  ],
  ["stays when the film can't be read", [3, 60], [null, null], [3, 60]],
] as const)("a start %s", (_, [startS, endS], [beforeS, nextS], [toS, newEndS]) => {
  const part = startWhereFilmBegins({ startS, endS }, { beforeS, nextS }, LIMITS);
  expect(part).toEqual({ startS: toS, endS: newEndS });
});

// The last value rounds up to 3,600,000 ms before it is split, so the carry reaches the minutes.
test("times have minutes, seconds and milliseconds", () => {
  expect([0, 83.0416, 3599.9996].map(timeText)).toEqual(["00:00.000", "01:23.042", "60:00.000"]);
});
