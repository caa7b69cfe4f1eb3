/*
 * Pins the word list: 256 different words, and one SHA-256 over them in their order, joined by
 * newlines.
 */
import { expect, test } from "vitest";
import { sha256 } from "@/crypto/primitives";
import { toHex, utf8 } from "@/utils/encoding";
import { WORDLIST_256 } from "./wordlist256";

test("the words never change", () => {
  expect(new Set(WORDLIST_256).size).toBe(256);
  expect(toHex(sha256(utf8(WORDLIST_256.join("\n"))))).toBe(
    "108d01ecc0937bd009e43ba43c9d389f9bba46d3970952bf41be58d3afc65053",
  );
});
