/*
 * Applies the plugin twice and expects one listener, as the last statement of onCreate, and one
 * method.
 */
import { expect, test } from "vitest";
import { changedBy } from "../test/expoProject";
import withKeyboardHeight from "./keyboardHeight";

test("the window of Expo's Android project tells how high the keyboard is, once", async () => {
  const contents = await changedBy("mainActivity", withKeyboardHeight, withKeyboardHeight);
  expect(contents).toMatch(/super\.onCreate\(null\)\n.+{ tellKeyboardHeight\(\) }\n {2}}/);
  expect(contents.match(/fun tellKeyboardHeight/g)).toHaveLength(1);
  // The method's brace and then that of the class have to end the file.
  expect(contents).toMatch(/emitDeviceEvent\("keyboardDidShow", event\)\n {2}}\n}\n$/);
});
