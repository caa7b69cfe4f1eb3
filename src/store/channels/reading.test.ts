/*
 * Follows one list of ids past its limits, then adds two that it already holds.
 */
import { expect, test } from "vitest";
import { withStranger } from "./reading";

test("however many strangers somebody invents, the first and the newest stay known", () => {
  const ids = Array.from({ length: 1_200 }, (_, i) => `AAA-AAAA-${String(i).padStart(4, "0")}`);
  const noted = [...ids, "anything else"].reduce<string[]>(withStranger, []);
  expect(noted).toEqual([...ids.slice(0, 25), ...ids.slice(-1_000)]);
  const [again = ""] = ids.slice(-1_000);
  // Number 200 moves to the end; number 0, among the first 25, changes nothing.
  expect(withStranger(withStranger(noted, again), ids[0] ?? "").at(-1)).toBe(again);
});
