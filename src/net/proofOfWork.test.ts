/*
 * Checks the solver against hasLeadingZeroBits, and that function against digests whose bits can
 * be counted by hand.
 */
import { expect, it } from "vitest";
import { sha256 } from "@/crypto/primitives";
import { fromHex, utf8 } from "@/utils/encoding";
import { hasLeadingZeroBits, solvePoW } from "./proofOfWork";

it("finds the nonce that a relay accepts", async () => {
  const nonce = await solvePoW("challenge", 13);
  expect(nonce).toMatch(/^[0-9a-f]{8}$/);
  // The nonce is hashed as its hexadecimal text, right after the challenge.
  expect(hasLeadingZeroBits(sha256(utf8(`challenge${nonce}`)), 13)).toBe(true);
});

it.each([33, 2.5, -1])("refuses a difficulty of %d", async (difficulty) => {
  await expect(solvePoW("challenge", difficulty)).rejects.toThrow("PoW: invalid difficulty");
});

// 001f has 8 + 3 = 11 zero bits: 1f >> 5 is 0, but for 12 bits 1f >> 4 is 1.
it.each([
  ["001f", 11, true],
  ["001f", 12, false],
  ["01ff", 8, false],
  ["ffff", 0, true],
])("sees in %s %i zero bits: %s", (digest, bits, expected) => {
  expect(hasLeadingZeroBits(fromHex(digest), bits)).toBe(expected);
});
