/*
 * Compares both forms with the known SHA-256 digest of "abc": the digits show its first 16 bytes,
 * the words its first 8, one per byte.
 */
import { expect, test } from "vitest";
import { utf8 } from "@/utils/encoding";
import { fingerprintHex, fingerprintWords } from "./fingerprints";

test("a key has one fingerprint and one set of safety words", () => {
  const key = utf8("abc"); // SHA-256: ba7816bf 8f01cfea 414140de 5dae2223 …
  expect(fingerprintHex(key).join(" ")).toBe("ba78 16bf 8f01 cfea 4141 40de 5dae 2223");
  expect(fingerprintWords(key).join(" ")).toBe(
    "pocket jungle beaver pretzel meadow album reptile tennis",
  );
});
