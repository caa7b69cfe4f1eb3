import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import withKeyboardHeight from "./keyboardHeight";

interface Changes {
  mods: {
    android: { mainActivity(project: object): Promise<{ modResults: { contents: string } }> };
  };
}

const PROJECT = "node_modules/expo/template.tgz";
const ACTIVITY = "package/android/app/src/main/java/com/helloworld/MainActivity.kt";

test("the window of Expo's Android project tells how high the keyboard is, once", async () => {
  let contents = execFileSync("tar", ["-xzOf", PROJECT, ACTIVITY], { encoding: "utf8" });
  const { mods } = withKeyboardHeight({ name: "", slug: "" }) as unknown as Changes;
  for (let build = 0; build < 2; build++) {
    const project = { modRequest: {}, modResults: { contents } };
    contents = (await mods.android.mainActivity(project)).modResults.contents;
  }
  expect(contents).toMatch(/super\.onCreate\(null\)\n.+{ tellKeyboardHeight\(\) }\n {2}}/);
  expect(contents.match(/fun tellKeyboardHeight/g)).toHaveLength(1);
  expect(contents).toMatch(/emitDeviceEvent\("keyboardDidShow", event\)\n {2}}\n}\n$/);
});
