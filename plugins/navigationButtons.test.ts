import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import withNavigationButtons from "./navigationButtons";
import withWindowLinks from "./windowLinks";

interface Changes {
  mods: {
    android: { mainActivity(project: object): Promise<{ modResults: { contents: string } }> };
  };
}

const PROJECT = "node_modules/expo/template.tgz";
const ACTIVITY = "package/android/app/src/main/java/com/helloworld/MainActivity.kt";

test("the window of Expo's Android project colours its buttons anew with its appearance, once", async () => {
  let contents = execFileSync("tar", ["-xzOf", PROJECT, ACTIVITY], { encoding: "utf8" });
  for (const change of [withNavigationButtons, withWindowLinks, withNavigationButtons]) {
    const { mods } = change({ name: "", slug: "" }) as unknown as Changes;
    const project = { modRequest: {}, modResults: { contents } };
    contents = (await mods.android.mainActivity(project)).modResults.contents;
  }
  expect(contents.match(/fun onConfigurationChanged/g)).toHaveLength(1);
  // Before that, the window's own resources have the appearance of the phone.
  const change = /super\.onConfigurationChanged\(newConfig\)\n.+resources\.configuration[^}]+}\n/s;
  expect(contents).toMatch(change);
  expect(contents).toMatch(/\n {2}}\n}\n$/);
});
