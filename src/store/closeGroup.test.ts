/*
 * Checks what closing a group clears away: its scheduled posts with their pictures, and its
 * entries in the two mute settings. Both of those tests keep a second group beside the closed one,
 * so a clean-up that takes too much fails them too. The last test expects the opposite: a group's
 * messages have to survive the loading of the groups.
 */
import { expect, onTestFinished, test } from "vitest";
import { loadAllScheduled, loadMessagesByChat, saveGroup, saveMessage } from "@/db/local";
import { files } from "@/platform/files";
import { newPerson, use } from "../../test/people";
import { closeGroup, useGroups } from "./groups";
import { useIdentity } from "./identity";
import { usePreferences } from "./preferences";
import { DEFAULT_POST_OPTIONS, useScheduledMessages } from "./scheduledMessages";

test("posts that were to go to a group that is gone leave neither words nor pictures", async () => {
  const folder = `${files.documentDirectory}scheduledposts/`;
  for (const groupId of ["group_gone", "group_kept"]) {
    const imagePath = `${folder}${groupId}.jpg`;
    // One byte will do: later only the name of the file is compared, as `group_kept.jpg`.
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

test("who was removed from a group keeps its texts, though the profile of before is still in it", async () => {
  const [before, removed] = [await newPerson(), await newPerson()];
  await use(removed);
  useIdentity.setState({ identity: before.identity }); // as while profiles are changed
  onTestFinished(() => useIdentity.setState({ identity: null }));
  const group = { id: "group_both", name: "Tea", members: [before.identity.orvelId], createdAt: 1 };
  await saveGroup({ ...group, removed: true });
  await saveMessage({ id: "1", chatId: group.id, direction: "in", body: "hello", createdAt: 1 });
  // The stored identity is still `before`, a member of the group, while the row says `removed`.
  // Loading in this mixed state must not take the group for one whose messages can go.
  await useGroups.getState().hydrate();
  expect(await loadMessagesByChat(group.id)).toHaveLength(1);
});
