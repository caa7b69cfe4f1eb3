/*
 * Applies the plugin before and after another one that also extends the end of the class, and
 * expects one override.
 */
import { expect, test } from "vitest";
import { changedBy } from "../test/expoProject";
import withNavigationButtons from "./navigationButtons";
import withWindowLinks from "./windowLinks";

test("the window of Expo's Android project colours its buttons anew with its appearance, once", async () => {
  const plugins = [withNavigationButtons, withWindowLinks, withNavigationButtons];
  const contents = await changedBy("mainActivity", ...plugins);
  expect(contents.match(/fun onConfigurationChanged/g)).toHaveLength(1);
  // Before that, the window's own resources have the appearance of the phone.
  const change = /super\.onConfigurationChanged\(newConfig\)\n.+resources\.configuration[^}]+}\n/s;
  expect(contents).toMatch(change);
  expect(contents).toMatch(/\n {2}}\n}\n$/);
});
