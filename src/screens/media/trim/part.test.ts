import { expect, test } from "vitest";
import { firstPart, moveHandle, timeText } from "./part";

const LIMITS = { durationS: 200, maxS: 90 };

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

test("a part that is drawn towards the front stays within the limit", () => {
  expect(moveHandle({ startS: 100, endS: 180 }, "start", 50, LIMITS)).toEqual({
    startS: 50,
    endS: 140,
  });
});

test("times have minutes, seconds and milliseconds", () => {
  expect([0, 83.0416, 3599.9996].map(timeText)).toEqual(["00:00.000", "01:23.042", "60:00.000"]);
});
