/*
 * Writes small files where the app leaves its copies, runs removeLeftCopies and looks at which
 * ones still exist. Database and files are not mocked, so the queries that decide what is still
 * needed are tested along with it.
 */
import { expect, test } from "vitest";
import { randomUuid } from "@/crypto/uuid";
import { deleteIdentitySlot, saveMessage, setActiveDbSlot } from "@/db/local";
import { files } from "@/platform/files";
import { DEFAULT_POST_OPTIONS, useScheduledMessages } from "@/store/scheduledMessages";
import { removeLeftCopies } from "./leftCopies";

const exists = async (uris: readonly string[]) =>
  (await Promise.all(uris.map(files.info))).map((found) => found.exists);

async function write(folder: string, names: readonly string[]): Promise<string[]> {
  const uris = names.map((name) => folder + name);
  for (const uri of uris) await files.writeBytes(uri, new Uint8Array(1));
  return uris;
}

const schedule = (imagePath: string | undefined) =>
  useScheduledMessages.getState().scheduleGroupPost({
    groupId: "group_abcdefghi",
    plaintext: "news",
    sendAt: Date.now() + 60_000,
    options: { ...DEFAULT_POST_OPTIONS, imagePath },
  });

test("pictures of posts stay as long as a profile is to post them", async () => {
  const folder = `${files.documentDirectory}scheduledposts/`;
  // The first two are each scheduled by one profile, the third by none, so only the third may go.
  const staged = await write(folder, ["post_own.jpg", "post_other.jpg", "post_unfinished.jpg"]);
  await schedule(staged[0]);
  setActiveDbSlot("other");
  await schedule(staged[1]);
  setActiveDbSlot("self");
  // The promise stands for the opened storage, which removeLeftCopies awaits before it asks the
  // database.
  await removeLeftCopies(Promise.resolve());
  expect(await exists(staged)).toEqual([true, true, false]);
  // Deleting the profile takes its picture along, without another run of removeLeftCopies.
  await deleteIdentitySlot("other");
  expect(await exists(staged)).toEqual([true, false, false]);
});

test("what was to be seen once is deleted when the app ended before it had a bubble", async () => {
  // The names have to fit the pattern for loose files: 36 characters of a UUID, then a dot.
  const names = [randomUuid(), randomUuid()].map((id) => `viewonce_${id}.jpg`);
  const [sent = "", unsent = ""] = await write(files.cacheDirectory, names);
  const bubble = { id: "sent", chatId: "ana", direction: "out", body: "[viewonce]" } as const;
  await saveMessage({ ...bubble, createdAt: 1, mediaUri: sent });
  await removeLeftCopies(Promise.resolve());
  expect(await exists([sent, unsent])).toEqual([true, false]);
});
