import { expect, test } from "vitest";
import { parseReceivedEnvelope } from "./envelope";

test("a relay can't date an envelope far into the future, where it would stay the newest for good", () => {
  const parse = (createdAt: number) =>
    parseReceivedEnvelope({ id: "id", ciphertext: "", createdAt })?.createdAt;
  expect(parse(5)).toBe(5);
  expect(parse(Date.now() + 86_400_000)).toBeLessThanOrEqual(Date.now() + 300_000);
  expect(parse(Number.POSITIVE_INFINITY)).toBeUndefined();
});
