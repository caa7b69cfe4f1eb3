import { expect, test } from "vitest";
import { groupMessageId } from "@/socket/groups/payload";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

/** Who reads along after a backup was restored, somebody was blocked, or an admin has lied. */

const GHOST = "GH0-0000-0000";

async function startGroup() {
  const relays = await startRelays();
  const [anna, ben, carla, dora] = await startPhones(relays, "Anna", "Ben", "Carla", "Dora");
  const others = [ben, carla, dora];
  for (const phone of others) await anna.scan(phone);
  const ids = others.map(({ orvelId }) => orvelId);
  const groupId = await anna.app.makeGroup("Friends", ids);
  await anna.app.groups.setMemberRole(groupId, dora.orvelId, "admin");
  for (const { app } of others) {
    await until(async () => (await app.db.getGroup(groupId))?.admins?.length);
  }
  const membersOf = async ({ app }: Phone) => (await app.db.getGroup(groupId))?.members ?? [];
  return { relays, groupId, membersOf, anna, ben, carla, dora };
}

async function talk(one: Phone, other: Phone): Promise<void> {
  for (const [text, from, to] of [
    ["Hello", one, other],
    ["Hi", other, one],
    ["All well?", one, other],
    ["Yes", other, one],
    ["Good", one, other],
  ] as const) {
    await from.app.write(to.orvelId, text);
    await until(async () => (await to.app.texts(from.orvelId)).includes(text));
  }
}

/** On a new phone. */
async function restore(
  lost: Phone,
  backup: Awaited<ReturnType<Phone["app"]["backUp"]>>,
  endsSoon = false,
) {
  await lost.stop();
  const phone = await startPhone({ relays: lost.relays, isCut: endsSoon });
  phone.orvelId = await phone.app.restore(backup);
  if (!endsSoon) return phone;
  await phone.kill();
  await phone.restore();
  await phone.start();
  return phone;
}

test.each([
  ["a restore", false],
  ["a restore, and an early end of the app,", true],
])("after %s texts go to those who are in the group now", async (_, endsSoon) => {
  const { relays, groupId, membersOf, anna, ben, ...phones } = await startGroup();
  const backup = await phones.carla.app.backUp();
  const eve = await startPhone({ relays, name: "Eve" });
  await anna.scan(eve);
  await anna.app.groups.removeMember(groupId, ben.orvelId);
  await anna.app.groups.addMember(groupId, eve.orvelId);
  await until(async () => (await membersOf(phones.dora)).includes(eve.orvelId));

  const carla = await restore(phones.carla, backup, endsSoon);
  await carla.app.writeToGroup(groupId, "Without Ben", "a text");
  await until(async () => (await eve.app.texts(groupId)).includes("Carla: Without Ben"));
  await carla.app.write(ben.orvelId, "the last one");
  await until(async () => (await ben.app.texts(carla.orvelId)).includes("the last one"));
  const id = groupMessageId("a text", ben.orvelId);
  expect(await ben.app.db.loadPeerState(carla.orvelId, [id, id])).toMatchObject({
    isHandled: false,
  });
});

test("what a restored owner decides holds everywhere", async () => {
  const { groupId, ben, carla, dora, ...phones } = await startGroup();
  const backup = await phones.anna.app.backUp();
  for (const whoCanCall of ["everyone", "admins", "everyone"] as const) {
    await phones.anna.app.groups.setGroupPermission(groupId, { whoCanCall });
  }
  const permissionAt = async ({ app }: Phone) =>
    (await app.db.getGroup(groupId))?.permissions?.whoCanCall;
  await until(async () => (await permissionAt(ben)) === "everyone");
  const anna = await restore(phones.anna, backup);
  await anna.app.groups.setMemberRole(groupId, dora.orvelId, "member");
  for (const { app } of [anna, ben, carla, dora]) {
    await until(async () => (await app.db.getGroup(groupId))?.admins === undefined);
  }
});

test("whoever has blocked the owner hears of a removal, and reads nothing of the owner's", async () => {
  const { groupId, membersOf, anna, ben, carla } = await startGroup();
  await carla.app.contacts.setBlocked(anna.orvelId, true);
  await anna.app.writeToGroup(groupId, "Can you read this?");
  await anna.app.groups.removeMember(groupId, ben.orvelId);
  await until(async () => !(await membersOf(carla)).includes(ben.orvelId));
  expect(await carla.app.texts(groupId)).toEqual(["Anna: Group created: Friends"]);
});

test.each(["has blocked the owner", "is blocked by the owner", "is blocked by nobody"])(
  "whoever has lost a session hears of a removal, and %s",
  async (who) => {
    const { relays, groupId, membersOf, anna, ben, carla } = await startGroup();
    await relays.jump(10 * 60_000); // so that no text to the group is written once more, with its list
    await talk(carla, anna);
    if (who === "has blocked the owner") await carla.app.contacts.setBlocked(anna.orvelId, true);
    if (who === "is blocked by the owner") await anna.app.contacts.setBlocked(carla.orvelId, true);
    await carla.app.db.deleteAllSessions(anna.orvelId);
    await anna.app.groups.removeMember(groupId, ben.orvelId);
    await until(async () => !(await membersOf(carla)).includes(ben.orvelId));
  },
);

test("whoever has lost a session hears of their own removal, and of nothing later", async () => {
  const { relays, groupId, anna, carla } = await startGroup();
  await relays.jump(10 * 60_000);
  await talk(carla, anna);
  await carla.app.db.deleteAllSessions(anna.orvelId);
  await carla.cut();
  await anna.app.groups.removeMember(groupId, carla.orvelId);
  await anna.app.groups.renameGroup(groupId, "Without Carla");
  await carla.restore();
  const group = await until(async () => {
    const stored = await carla.app.db.getGroup(groupId);
    return stored?.removed && stored;
  });
  expect(group.name).toBe("Friends");
});

test.each([
  ["later", 900],
  ["at the same moment", 0],
])("what an admin has told one phone alone, %s, is gone with that admin", async (_, info) => {
  const { groupId, membersOf, anna, ben, dora } = await startGroup();
  const { members = [], counts } = (await dora.app.db.getGroup(groupId)) ?? {};
  const people = { ...counts?.people, [GHOST]: 501 };
  const avatarImage = "\u{1F525}";
  const change = {
    name: "Mine",
    avatarImage,
    members: [...members, GHOST],
    counts: { info, people },
  };
  await dora.scan(ben);
  const told = await dora.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  await dora.app.sendPayload(ben.orvelId, told);
  await until(async () => (await membersOf(ben)).includes(GHOST));
  expect(await ben.app.db.getGroup(groupId)).toMatchObject({ name: "Mine", avatarImage });
  await anna.app.groups.removeMember(groupId, dora.orvelId);
  await until(async () => !(await membersOf(ben)).includes(GHOST));
  const { name, avatarImage: picture } = (await ben.app.db.getGroup(groupId)) ?? {};
  expect({ name, picture }).toEqual({ name: "Friends", picture: undefined });
});

test("who is in by the word of a former admin alone hears better as soon as they write", async () => {
  const { groupId, membersOf, anna, ben, carla, dora } = await startGroup();
  await dora.scan(carla);
  await anna.app.groups.removeMember(groupId, carla.orvelId);
  for (const phone of [ben, carla, dora]) {
    await until(async () => !(await membersOf(phone)).includes(carla.orvelId));
  }
  const { members = [], counts } = (await dora.app.db.getGroup(groupId)) ?? {};
  const people = { ...counts?.people, [carla.orvelId]: 47 };
  const change = { members: [...members, carla.orvelId], counts: { ...counts, people } };
  const told = await dora.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  await dora.app.sendPayload(carla.orvelId, told);
  await until(async () => (await membersOf(carla)).includes(carla.orvelId));
  await anna.app.groups.setMemberRole(groupId, dora.orvelId, "member");
  await carla.app.writeToGroup(groupId, "Am I in?");
  await until(async () => (await carla.app.db.getGroup(groupId))?.removed);
  for (const { app } of [anna, ben, dora]) {
    expect((await app.texts(groupId)).join()).not.toContain("Am I in?");
  }
});

test("somebody whom an admin has out by the word of another one alone isn't told so", async () => {
  const { groupId, membersOf, anna, ben, carla, dora } = await startGroup();
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  await until(async () => (await ben.app.db.getGroup(groupId))?.admins?.length === 2);
  for (const phone of [carla, dora]) await phone.scan(ben);
  const { counts } = (await dora.app.db.getGroup(groupId)) ?? {};
  const members = (await membersOf(dora)).filter((id) => id !== carla.orvelId);
  const people = { ...counts?.people, [carla.orvelId]: 26 };
  const change = { members, counts: { ...counts, people } };
  const told = await dora.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  await dora.app.sendPayload(ben.orvelId, told);
  await until(async () => !(await membersOf(ben)).includes(carla.orvelId));

  await carla.app.writeToGroup(groupId, "Am I in?");
  await talk(carla, ben); // whose answer comes before
  await anna.app.groups.removeMember(groupId, dora.orvelId);
  await until(async () => (await membersOf(ben)).includes(carla.orvelId));
  await carla.app.writeToGroup(groupId, "Still here");
  await until(async () => (await ben.app.texts(groupId)).includes("Carla: Still here"));
});

test("a group whose owner's app ends as soon as it is made reaches its members", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await anna.cut();
  const { id } = await anna.app.groups.createGroup("Friends", [anna.orvelId, ben.orvelId], "#fff");
  await anna.kill();
  await anna.restore();
  await anna.start();
  await until(() => ben.app.db.getGroup(id));
});

test("an invitation that is taken back disappears", async () => {
  const { relays, groupId, anna } = await startGroup();
  const eve = await startPhone({ relays, name: "Eve" });
  await eve.app.preferences.set("requireGroupApproval", true);
  await anna.scan(eve);
  await anna.app.groups.addMember(groupId, eve.orvelId);
  await until(async () => (await eve.app.db.getGroup(groupId))?.pending);
  await anna.app.groups.removeMember(groupId, eve.orvelId);
  await until(async () => (await eve.app.groups.groups()).length === 0);
  expect(await eve.app.db.getGroup(groupId)).toBeNull();
});
