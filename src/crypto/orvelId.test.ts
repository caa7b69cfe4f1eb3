/*
 * Checks how an ID is derived from a key's leading bits and how a typed ID is compared with a key.
 */
import { describe, expect, it } from "vitest";
import { fromHex, toB64 } from "@/utils/encoding";
import { deriveOrvelId, keyMatchesOrvelId } from "./orvelId";

const key = fromHex("0123456789abcdff");

describe("Orvel ID", () => {
  it.each([
    ["0123456789abcd", "04H-MASW-9NF6"],
    ["0123456789abccff", "04H-MASW-9NF6"], // only the first 55 bits count
    ["00000000000000", "000-0000-0000"],
    ["ffffffffffffff", "ZZZ-ZZZZ-ZZZZ"],
  ])("of %s", (publicKey, id) => {
    expect(deriveOrvelId(fromHex(publicKey))).toBe(id);
  });

  // Case and outer spaces don't matter, but a letter O isn't read as zero. Keys that are too short
  // or unreadable give false, not an error.
  it.each([
    [toB64(key), " 04h-masw-9nf6\n", true],
    [toB64(key), "O4H-MASW-9NF6", false],
    [toB64(key.subarray(0, 6)), "04H-MASW-9NF6", false],
    ["no key", "04H-MASW-9NF6", false],
  ])("keyMatchesOrvelId %#", (publicKeyB64, id, matches) => {
    expect(keyMatchesOrvelId(publicKeyB64, id)).toBe(matches);
  });
});
