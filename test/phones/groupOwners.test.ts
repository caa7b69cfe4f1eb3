import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const membersAt = async ({ app }: Phone, groupId: string) =>
  (await app.db.getGroup(groupId))?.members ?? [];

const hears = (phones: readonly Phone[], groupId: string, orvelId: string, isIn: boolean) =>
  until(async () => {
    const lists = await Promise.all(phones.map((phone) => membersAt(phone, groupId)));
    return lists.every((members) => members.length > 0 && members.includes(orvelId) === isIn);
  });

test("an owner who has left can be added again, and owns the group as before", async () => {
  const relays = await startRelays();
  const [anna, ben, carla] = await startPhones(relays, "Anna", "Ben", "Carla");
  for (const phone of [ben, carla]) await anna.scan(phone);
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId, carla.orvelId]);
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  const adminsAt = async ({ app }: Phone) => (await app.db.getGroup(groupId))?.admins ?? [];
  for (const phone of [ben, carla]) await until(async () => (await adminsAt(phone)).length > 0);

  await anna.app.groups.leaveGroup(groupId);
  await hears([ben, carla], groupId, anna.orvelId, false);
  await ben.app.groups.addMember(groupId, anna.orvelId);
  await hears([anna, carla], groupId, anna.orvelId, true);
  await anna.app.groups.setMemberRole(groupId, carla.orvelId, "admin");
  for (const phone of [ben, carla]) await until(async () => (await adminsAt(phone)).length === 2);
});

test.each(["deleted for everyone", "left"] as const)(
  "a group that its owner has %s comes back with a backup, and nobody else is in it",
  async (how) => {
    const relays = await startRelays();
    const [anna, lost] = await startPhones(relays, "Anna", "Ben");
    await anna.scan(lost);
    const groupId = await anna.app.makeGroup("Friends", [lost.orvelId]);
    await hears([lost], groupId, anna.orvelId, true);
    const backup = await lost.app.backUp();
    await anna.app.groups[how === "left" ? "leaveGroup" : "dissolveGroup"](groupId);
    await until(async () => !(await membersAt(lost, groupId)).includes(anna.orvelId));
    await lost.stop();

    const ben = await startPhone({ relays });
    await ben.app.overhear();
    await ben.app.restore(backup);
    await until(async () => (await membersAt(ben, groupId)).length === 1);
    // She signs nothing of what his phone has told her of that group.
    const heard = (await ben.app.overheard(groupId)).split("\n");
    expect(heard.find((text) => text.includes('"left":true'))).not.toContain("Sig");
  },
);
