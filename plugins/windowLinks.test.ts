import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import withWindowLinks from "./windowLinks";

interface Changes {
  mods: {
    android: { mainActivity(project: object): Promise<{ modResults: { contents: string } }> };
  };
}

const PROJECT = "node_modules/expo/template.tgz";
const ACTIVITY = "package/android/app/src/main/java/com/helloworld/MainActivity.kt";

test("the window of Expo's Android project hands over each link once", async () => {
  const contents = execFileSync("tar", ["-xzOf", PROJECT, ACTIVITY], { encoding: "utf8" });
  const { mods } = withWindowLinks({ name: "", slug: "" }) as unknown as Changes;
  const project = { modRequest: {}, modResults: { contents } };
  const source = (await mods.android.mainActivity(project)).modResults.contents;
  const forgets = source.indexOf("intent.data = null");
  expect(forgets).toBeGreaterThan(source.indexOf("fun onCreate"));
  expect(forgets).toBeLessThan(source.indexOf("super.onCreate"));
  expect(source).toMatch(/setIntent\(intent\)\n\s+super\.onNewIntent\(intent\)\n\s+}\n}\n$/);
});
