/*
 * Applies the plugin twice and expects the package first in the list.
 */
import { expect, test } from "vitest";
import { changedBy } from "../test/expoProject";
import withPrivateKeyboard from "./privateKeyboard";

test("the fields of Expo's Android project keep keyboards from learning, once", async () => {
  const contents = await changedBy("mainApplication", withPrivateKeyboard, withPrivateKeyboard);
  expect(contents).toMatch(/packages\.apply {\n +add\(0, PrivateKeyboardPackage\(\)\)/);
  // The "or" in the pattern makes it count where the flag is set, not where it is merely named.
  expect(contents.match(/or \S+\.IME_FLAG_NO_PERSONALIZED_LEARNING/g)).toHaveLength(1);
});
