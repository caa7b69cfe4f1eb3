import { expect, test } from "vitest";
import { loadAllScheduled } from "@/db/local";
import { files } from "@/platform/files";
import { closeGroup } from "./groups";
import { usePreferences } from "./preferences";
import { DEFAULT_POST_OPTIONS, useScheduledMessages } from "./scheduledMessages";

test("posts that were to go to a group that is gone leave neither words nor pictures", async () => {
  const folder = `${files.documentDirectory}scheduledposts/`;
  for (const groupId of ["group_gone", "group_kept"]) {
    const imagePath = `${folder}${groupId}.jpg`;
    await files.writeBytes(imagePath, new Uint8Array(1));
    await useScheduledMessages.getState().scheduleGroupPost({
      groupId,
      plaintext: "news",
      sendAt: Date.now() + 60_000,
      status: "draft",
      options: { ...DEFAULT_POST_OPTIONS, imagePath },
    });
  }
  await closeGroup("group_gone");
  expect((await loadAllScheduled()).map(({ groupId }) => groupId)).toEqual(["group_kept"]);
  expect(await files.list(folder)).toEqual(["group_kept.jpg"]);
});

test("a group that is gone is no longer among what is muted", async () => {
  const { set } = usePreferences.getState();
  await set("mutedChats", ["group_gone", "group_kept"]);
  await set("mutedChatsUntil", { group_gone: 1, group_kept: 2 });
  await closeGroup("group_gone");
  expect(usePreferences.getState()).toMatchObject({
    mutedChats: ["group_kept"],
    mutedChatsUntil: { group_kept: 2 },
  });
});
