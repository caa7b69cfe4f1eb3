/*
 * Checks which tokens of a received list survive, that a notification key comes back from its
 * token unchanged, and that lists compare regardless of order.
 */
import { expect, it } from "vitest";
import { notifyCapFor, notifyKeyFromCaps, sameCaps, sanitizeCaps } from "./caps";

/**
 * 52 letters of five bits hold 260 bits, four more than 32 bytes need. Those four must be zero,
 * which is why the same token ending in "b" is refused below.
 */
const zeroToken = `nk-${"a".repeat(52)}`;
/**
 * Four more than the 16 that are kept.
 */
const ordinary = Array.from({ length: 20 }, (_, i) => `feature-${i}`);

it.each<[unknown, string[] | undefined]>([
  ["sealed-calls", undefined],
  [[], []],
  [["sealed-calls", "sealed-calls", 7, "SEALED-CALLS"], ["sealed-calls"]],
  [["a".repeat(32), "a".repeat(33), "-a", "a_b"], ["a".repeat(32)]],
  [[zeroToken, notifyCapFor(new Uint8Array(32).fill(1))], [zeroToken]],
  [[`${zeroToken}a`, zeroToken.slice(0, -1), `${zeroToken.slice(0, -1)}b`], []],
  [ordinary, ordinary.slice(0, 16)],
])("keeps of the received list %j only %j", (received, kept) => {
  expect(sanitizeCaps(received)).toEqual(kept);
});

it("carries a notification key", () => {
  expect(notifyCapFor(new Uint8Array(32))).toBe(zeroToken);
  // Starts 129, 166, 203, 240, 21: varied bytes show bits lost or swapped between letters.
  const key = Uint8Array.from({ length: 32 }, (_, i) => (i * 37 + 129) % 256);
  expect(notifyKeyFromCaps(["sealed-calls", notifyCapFor(key)])).toEqual(key);
  expect(notifyKeyFromCaps(["nk-short"])).toBeNull();
});

it("compares lists without their order", () => {
  expect(sameCaps(["a", "b"], ["b", "a"])).toBe(true);
  expect(sameCaps(undefined, [])).toBe(true);
  expect(sameCaps(["a"], ["a", "b"])).toBe(false);
});
