/*
 * Saves groups, reads them back and deletes them, with a look at defaults, damaged rows, avatar
 * files and the time from which a member counts. The tests build on each other: the groups saved
 * in the first are expected in the second, and the third deletes the small one, which the last
 * saves again.
 */
import { expect, test } from "vitest";
import { files } from "@/platform/files";
import type { Group } from "@/types/group";
import {
  addMissingGroups,
  deleteGroup,
  getGroup,
  loadGroups,
  membershipsOf,
  saveGroup,
  saveMessage,
  withDb,
} from "./local";

const small: Group = { id: "group_small", name: "Small", members: ["a"], createdAt: 1 };

test("a group reads as it was saved", async () => {
  const full: Group = {
    id: "group_full",
    name: "Full",
    members: ["a", "b"],
    createdAt: 2,
    avatarColor: "#fff",
    avatarImage: `${files.documentDirectory}avatars/group_group_full_avatar.jpg`,
    adminOnlyInvite: false,
    moderateNewMembers: true,
    adminId: "a",
    adminSig: "sig",
    adminSigBy: "b",
    admins: ["b"],
    moderators: ["c"],
    rosterVersion: 3,
    permissions: {
      whoCanInvite: "admins",
      whoCanSend: "everyone",
      whoCanCall: "everyone",
      whoCanEditInfo: "admins",
    },
    govSig: "gov",
    govVersion: 4,
    pending: true,
    removed: true,
  };
  await saveGroup(full);
  expect(await getGroup("group_full")).toEqual(full);
  await saveGroup({ ...small, adminId: "a", adminSigBy: "a", moderators: [] });
  const read = await getGroup("group_small");
  // What wasn't given reads as a default: invites by admins only, new members not moderated. The
  // empty `moderators` and this `adminSigBy` don't come back.
  expect(read).toEqual({
    ...small,
    adminId: "a",
    adminOnlyInvite: true,
    moderateNewMembers: false,
  });
});

test("a damaged group hides no other and can't be taken for a missing one", async () => {
  await saveGroup({ ...small, id: "group_bad" });
  // Written past `saveGroup`, as JSON that breaks off. The list then skips the row, while asking
  // for that very group throws instead of giving null.
  await withDb((db) => db.run("UPDATE groups SET members = '[' WHERE id = 'group_bad'"));
  expect((await loadGroups()).map(({ id }) => id)).toEqual(["group_full", "group_small"]);
  await expect(getGroup("group_bad")).rejects.toThrow();
});

test("a group's avatars go with it, and no other files", async () => {
  // The group's row names no avatar, so the file has to be found by the ID in its name.
  const own = `${files.documentDirectory}avatars/group_group_small_avatar.png`;
  const foreign = `${files.documentDirectory}avatars/group_other_avatar.png`;
  for (const uri of [own, foreign]) await files.writeBytes(uri, new Uint8Array(1));
  await deleteGroup("group_small");
  // Put into the path as it stands, this ID would give
  // "avatars/group_x/../group_other_avatar.png", which leads to the foreign file.
  await deleteGroup("x/../group_other");
  expect(await getGroup("group_small")).toBeNull();
  expect((await files.info(own)).exists).toBe(false);
  expect((await files.info(foreign)).exists).toBe(true);
});

test("a member counts as one from behind the newest text, and in a restored group since the backup says", async () => {
  const createdAt = Date.now() + 60_000; // by a peer's clock
  const text = { id: "ahead", chatId: small.id, direction: "out", body: "", createdAt } as const;
  await saveMessage(text);
  await saveGroup({ ...small, members: ["new"] });
  // One millisecond after the newest text in the chat, even though that text is a minute ahead of
  // this clock.
  expect(await membershipsOf("new")).toEqual([{ groupId: small.id, knownSince: createdAt + 1 }]);
  const restored = { ...small, id: "group_old", members: ["old", "unknown"] };
  await withDb((db) => addMissingGroups(db, [{ ...restored, membersSince: { old: 7 } }]));
  expect(await membershipsOf("old")).toEqual([{ groupId: "group_old", knownSince: 7 }]);
  // The backup has no time for this member, so it must not get the 7 of the other.
  expect((await membershipsOf("unknown"))[0]?.knownSince).toBeGreaterThan(7);
});
