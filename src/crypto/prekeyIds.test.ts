/*
 * Checks the arithmetic that ties set numbers to key ids, and the rules for publishing and keeping
 * sets.
 */
import { expect, it } from "vitest";
import { firstOpkId, mayPublish, nextSetId, oldestKeptSet, setOfOpk } from "./prekeyIds";

it("never gives an id to a second key", () => {
  expect(nextSetId()).toBe(1);
  expect(nextSetId(3, null, 7, undefined)).toBe(8);
  expect([1, 2, 8].map(firstOpkId)).toEqual([1, 101, 701]);
  expect([1, 100, 101, 200, 201].map(setOfOpk)).toEqual([1, 1, 2, 2, 3]);
});

it("publishes a set once", () => {
  expect([mayPublish(1, null), mayPublish(2, 1), mayPublish(2, 2), mayPublish(1, 2)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

// After set 6 the oldest kept is 6 - 4 = 2; early on the result stays at 1.
it("keeps the set that was in use and the four before it", () => {
  expect([null, 1, 5, 6, 7].map(oldestKeptSet)).toEqual([1, 1, 1, 2, 3]);
});
