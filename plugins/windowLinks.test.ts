/*
 * Checks where the two pieces land in Expo's MainActivity.
 */
import { expect, test } from "vitest";
import { changedBy } from "../test/expoProject";
import withWindowLinks from "./windowLinks";

test("the window of Expo's Android project hands over each link once", async () => {
  const source = await changedBy("mainActivity", withWindowLinks);
  const forgets = source.indexOf("intent.data = null");
  expect(forgets).toBeGreaterThan(source.indexOf("fun onCreate"));
  // The link has to be gone before super.onCreate runs, so the order of the two is what counts.
  expect(forgets).toBeLessThan(source.indexOf("super.onCreate"));
  expect(source).toMatch(/setIntent\(intent\)\n\s+super\.onNewIntent\(intent\)\n\s+}\n}\n$/);
});
