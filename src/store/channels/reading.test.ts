import { expect, test } from "vitest";
import { withStranger } from "./reading";

test("however many strangers somebody invents, the first and the newest stay known", () => {
  const ids = Array.from({ length: 90 }, (_, i) => `AAA-AAAA-00${String(i).padStart(2, "0")}`);
  const noted = [...ids, "anything else"].reduce<string[]>(withStranger, []);
  expect(noted).toEqual([...ids.slice(0, 25), ...ids.slice(-25)]);
  const [again = ""] = ids.slice(-25);
  expect(withStranger(withStranger(noted, again), ids[0] ?? "").at(-1)).toBe(again);
});
