/*
 * Checks with worked numbers how far an enlarged picture may move and where a pinch leaves it.
 */
import { expect, test } from "vitest";
import { placeAround, roomFor, within } from "./zoom";

test("an enlarged picture can be moved up to its own edges, not to those of the page", () => {
  const page = { width: 400, height: 800 };
  const wide = { width: 2000, height: 1000 }; // drawn 400 by 200
  expect(roomFor(wide, page, 1)).toEqual({ width: 0, height: 0 });
  expect(roomFor(wide, page, 2)).toEqual({ width: 200, height: 0 });
  // It fits at 0.2, and 0.2 × 5 = 1: (2000 − 400) / 2 = 800 and (1000 − 800) / 2 = 100.
  expect(roomFor(wide, page, 5)).toEqual({ width: 800, height: 100 });
  expect(within(placeAround(-100, 0, 2), 200)).toBe(100);
  // 200 − 200 × 4 = −600, which is held at −200.
  expect(within(placeAround(200, 0, 4), 200)).toBe(-200);
});
