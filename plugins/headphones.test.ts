/*
 * Applies the headphones plugin twice, along with the one for links that edits the same spot, and
 * expects a single insertion after super.onCreate.
 */
import { expect, test } from "vitest";
import { changedBy } from "../test/expoProject";
import withHeadphones from "./headphones";
import withWindowLinks from "./windowLinks";

test("the window of Expo's Android project tells of headphones that come off, until it closes", async () => {
  const source = await changedBy("mainActivity", withWindowLinks, withHeadphones, withHeadphones);
  const [created = "", told = "", ...more] = source.split("super.onCreate(null)\n");
  expect(created).toContain("fun onCreate");
  // Ignoring case makes the pattern match within "unregisterReceiver(" too.
  expect(told.match(/registerReceiver\(/gi)).toHaveLength(2); // one ends the other
  expect(more).toEqual([]);
});
