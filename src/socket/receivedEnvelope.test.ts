/*
 * Checks the creation time that a parsed envelope keeps: 5 stays 5, while a time one day ahead or
 * an infinite one comes out no later than now.
 */
import { expect, test } from "vitest";
import { parseReceivedEnvelope } from "./receivedEnvelope";

test("a relay can't date an envelope into the future, where it would stay the newest for good", () => {
  const parse = (createdAt: number) =>
    parseReceivedEnvelope({ id: "id", ciphertext: "", createdAt })?.createdAt;
  expect(parse(5)).toBe(5);
  for (const createdAt of [Date.now() + 86_400_000, Number.POSITIVE_INFINITY]) {
    expect(parse(createdAt)).toBeLessThanOrEqual(Date.now());
  }
});
