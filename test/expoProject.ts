/*
 * Takes one Kotlin file out of Expo's project template and sends its text through the Android
 * change of each given plugin, so that a test can read the outcome without generating a project.
 */
import { execFileSync } from "node:child_process";
import type { ConfigPlugin } from "expo/config-plugins";

const PROJECT = "node_modules/expo/template.tgz";
const FOLDER = "package/android/app/src/main/java/com/helloworld";
const FILES = { mainActivity: "MainActivity.kt", mainApplication: "MainApplication.kt" };

type File = keyof typeof FILES;
type Change = (project: object) => Promise<{ modResults: { contents: string } }>;

/** A file of Expo's Android project, as the plugins leave it one after the other. */
export async function changedBy(file: File, ...plugins: ConfigPlugin[]): Promise<string> {
  const path = `${FOLDER}/${FILES[file]}`;
  // With -O, tar writes the file to its output and leaves the disk alone. A path that the archive
  // lacks makes this throw.
  let contents = execFileSync("tar", ["-xzOf", PROJECT, path], { encoding: "utf8" });
  for (const plugin of plugins) {
    // Every plugin gets a new, empty config, so `mods` holds its own change alone; just the text
    // passes from one to the next. A plugin that doesn't change this file makes the call below
    // throw.
    const { mods } = plugin({ name: "", slug: "" }) as unknown as {
      mods: { android: Record<File, Change> };
    };
    const project = { modRequest: {}, modResults: { contents } };
    contents = (await mods.android[file](project)).modResults.contents;
  }
  return contents;
}
