/*
 * Checks that padding rounds a record's JSON up to a bucket, and that unpadding gives back the
 * permitted fields or null.
 */
import { expect, it } from "vitest";
import { utf8 } from "@/utils/encoding";
import { pickBucket, stripAndPad, unpad } from "./padding";

it("leaves at least two bytes of padding", () => {
  // 254 bytes and 2 of padding just fill 256; one byte more needs 512.
  expect([254, 255, 65_534, 65_535, 4_194_302].map(pickBucket)).toEqual([
    256, 512, 65_536, 262_144, 4_194_304,
  ]);
  expect(() => pickBucket(4_194_303)).toThrow("payload too large: 4194303 bytes");
});

it("sends only what belongs in an inner record", () => {
  const padded = stripAndPad({ v: 2, type: "secret", from: "é", pad: "x" });
  expect(padded).toHaveLength(256);
  expect(unpad(padded)).toEqual({ v: 2, from: "é" });
});

it("reads nothing but records", () => {
  for (const text of ["{", "[]", "null", "1", ""]) expect(unpad(utf8(text))).toBeNull();
});
