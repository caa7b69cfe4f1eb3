/*
 * Hands a three-byte backup to the app's own `shareExported`, answers the question that appears,
 * and checks the outcome. The folder picker is replaced before the app starts and reads `folder`
 * when it is called, so a test sets the user's choice before it shares. One app serves all the
 * tests, and `choices` is never reset: the first test relies on nobody having picked a folder yet.
 */
import { beforeAll, expect, test } from "vitest";
import { files } from "@/platform/files";
import type { shareExported } from "@/screens/settings/backup/shareExported";
import { expo } from "./expo";
import type { AndroidApp } from "./phone";
import { shows, startOnline, takeIdentity } from "./started";

/** What becomes of a backup that was handed to the share sheet: Android doesn't tell. */

const QUESTION = "Was the file kept?";

/** What the phone's choice of a folder gives; null when the user leaves it. */
let folder: string | null = null;
let choices = 0;

async function pickDirectoryAsync(): Promise<{ uri: string }> {
  choices++;
  if (folder) return { uri: folder };
  // Leaving the picker is a rejection with a code, not an empty result. The last test expects that
  // none of it reaches `app.errors`.
  throw Object.assign(new Error("cancelled"), { code: "ERR_PICKER_CANCELLED" });
}

let app: AndroidApp;
beforeAll(async () => {
  Object.assign(expo.modules.ExpoSharing as object, { isAvailableAsync: async () => true });
  Object.assign(expo.modules.FileSystem as object, { pickDirectoryAsync });
  app = await startOnline();
  await takeIdentity(app);
});

async function share(answer: string, unread: string[] = []) {
  const uri = `${files.cacheDirectory}backup`;
  await files.writeBytes(uri, new Uint8Array([1, 2, 3]));
  const texts = { mimeType: "application/octet-stream", title: "", doneTitle: "Backup ready" };
  // Not awaited here: the outcome depends on the answer pressed below, so waiting for it first
  // would block.
  const outcome = app.inApp<typeof shareExported>("shareExported")(
    { uri, name: "backup.orvelbak", unread },
    texts,
  );
  await shows(app, QUESTION);
  app.press(answer);
  return outcome;
}

test("only a yes says that it was kept", async () => {
  expect(await share("Yes, it is kept")).toBe("kept");
  expect(choices).toBe(0);
});

test("after a no it is written to the folder that the user chooses", async () => {
  folder = `${files.documentDirectory}chosen`;
  await files.makeDirectory(folder);
  expect(await share("No")).toBe("kept");
  // The same bytes that `share` wrote to the cache, now under the backup's name in the chosen
  // folder.
  expect([...(await files.readBytes(`${folder}/backup.orvelbak`))]).toEqual([1, 2, 3]);
});

test("who chooses no folder hears nothing more, and has no backup", async () => {
  folder = null;
  expect(await share("No", ["Ben"])).toBe("notKept");
  expect(app.texts()).not.toContain("Backup ready");
  expect(app.errors).toEqual([]);
});
