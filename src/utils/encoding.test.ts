/*
 * Compares the hand-written conversions with those of Node's Buffer on random bytes, and makes
 * sure that malformed base64 throws.
 */
import { expect, test } from "vitest";
import { fromB64, fromHex, toB64, toB64Url, toHex } from "./encoding";

// Lengths from 0 to 69 meet each remainder of a division by three, and so each amount of padding.
test("base64 and hex agree with the platform's own, whatever the length", () => {
  for (let length = 0; length < 70; length++) {
    const bytes = crypto.getRandomValues(new Uint8Array(length));
    const buffer = Buffer.from(bytes);
    expect(toB64(bytes)).toBe(buffer.toString("base64"));
    expect(toB64Url(bytes)).toBe(buffer.toString("base64url"));
    expect(toHex(bytes)).toBe(buffer.toString("hex"));
    expect(fromB64(toB64(bytes))).toEqual(bytes);
    expect(fromHex(toHex(bytes))).toEqual(bytes);
  }
});

test.each(["A", "AB", "AB=C", "A===", "AB\n=", "é===", "AB-_"])("%j is no base64", (text) => {
  expect(() => fromB64(text)).toThrow("invalid base64");
});
