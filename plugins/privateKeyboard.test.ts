import { execFileSync } from "node:child_process";
import { expect, test } from "vitest";
import withPrivateKeyboard from "./privateKeyboard";

interface Changes {
  mods: {
    android: { mainApplication(project: object): Promise<{ modResults: { contents: string } }> };
  };
}

const PROJECT = "node_modules/expo/template.tgz";
const APPLICATION = "package/android/app/src/main/java/com/helloworld/MainApplication.kt";

test("the fields of Expo's Android project keep keyboards from learning, once", async () => {
  let contents = execFileSync("tar", ["-xzOf", PROJECT, APPLICATION], { encoding: "utf8" });
  const { mods } = withPrivateKeyboard({ name: "", slug: "" }) as unknown as Changes;
  for (let build = 0; build < 2; build++) {
    const project = { modRequest: {}, modResults: { contents } };
    contents = (await mods.android.mainApplication(project)).modResults.contents;
  }
  expect(contents).toMatch(/packages\.apply {\n +add\(0, PrivateKeyboardPackage\(\)\)/);
  expect(contents.match(/or \S+\.IME_FLAG_NO_PERSONALIZED_LEARNING/g)).toHaveLength(1);
});
