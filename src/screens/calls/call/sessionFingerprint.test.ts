/*
 * Checks the session fingerprint with two tiny descriptions.
 */
import { expect, it } from "vitest";
import { sessionFingerprint } from "./sessionFingerprint";

/**
 * Has two fingerprint lines, of which the first counts: AB:CD.
 */
const ANNA = "v=0\r\na=fingerprint:sha-256 AB:CD\r\na=fingerprint:sha-1 99\r\n";
/**
 * The capitals check that case does not matter in the attribute's name.
 */
const BEN = "v=0\r\nA=Fingerprint:sha-256 12:34\r\n";

it("reads the same on both phones, and only on these", () => {
  const onAnnas = "9427 285D 4D25 DCEC 874A 8C96 BB81 79C7";
  expect(sessionFingerprint(ANNA, BEN)).toBe(onAnnas);
  expect(sessionFingerprint(BEN, ANNA)).toBe(onAnnas);
  expect(sessionFingerprint(ANNA, BEN.replace("34", "35"))).not.toBe(onAnnas);
  expect(sessionFingerprint(ANNA, "v=0")).toBeNull();
});
