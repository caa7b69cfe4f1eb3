import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

/** What those learn of a group who aren't in it any more, or never were. */

const NEW_NAME = "Safe house, Mill Road 4";
const NEW_PICTURE = "\u{1F525}";

/** Ben and Dora are admins, Carla and Emil plain members. Eve will be added. */
async function startGroup() {
  const relays = await startRelays();
  const phones = await startPhones(relays, "Anna", "Ben", "Carla", "Dora", "Emil", "Eve");
  const [anna, ben, carla, dora, emil, eve] = phones;
  const members = [ben, carla, dora, emil];
  for (const phone of [...members, eve]) await anna.scan(phone);
  for (const phone of [ben, dora, emil]) await phone.scan(carla);
  const ids = members.map(({ orvelId }) => orvelId);
  const groupId = await anna.app.makeGroup("Friends", ids);
  for (const { orvelId } of [ben, dora]) {
    await anna.app.groups.setMemberRole(groupId, orvelId, "admin");
  }
  const groupAt = ({ app }: Phone) => app.db.getGroup(groupId);
  for (const phone of members) {
    await until(async () => (await groupAt(phone))?.admins?.length === 2);
  }

  /** To what nobody outside may learn. */
  async function moveOn(...inside: Phone[]): Promise<void> {
    await anna.app.groups.addMember(groupId, eve.orvelId);
    await anna.app.groups.updateGroupAvatar(groupId, NEW_PICTURE);
    await anna.app.groups.renameGroup(groupId, NEW_NAME);
    for (const phone of [eve, ...inside]) {
      await until(async () => {
        expect(await groupAt(phone)).toMatchObject({ name: NEW_NAME, avatarImage: NEW_PICTURE });
        return true;
      });
    }
  }

  /** Once the others have answered all that the outsider has sent so far. */
  async function expectNothingNew(outsider: Phone, ...others: Phone[]): Promise<void> {
    for (const phone of others) {
      for (const [from, to] of [
        [outsider, phone],
        [phone, outsider],
      ] as const) {
        await from.app.write(to.orvelId, "the last one");
        await until(async () => (await to.app.texts(from.orvelId)).includes("the last one"));
      }
    }
    const heard = await outsider.app.overheard(groupId);
    const news = [NEW_NAME, NEW_PICTURE, eve.orvelId];
    expect(news.filter((text) => heard.includes(text))).toEqual([]);
  }
  const phonesByName = { anna, ben, carla, dora, emil, eve };
  return { relays, groupId, groupAt, moveOn, expectNothingNew, ...phonesByName };
}

test.each([
  ["everybody is there", [], true],
  ["the owner is away", ["anna"], true],
  ["only plain members are there", ["anna", "ben", "dora"], false],
] as const)(
  "whoever was removed and goes back to an old backup learns nothing new while %s",
  async (_, away, isTold) => {
    const { groupId, groupAt, moveOn, expectNothingNew, ...all } = await startGroup();
    const { relays, anna, ben, carla: lost, dora, emil } = all;
    const backup = await lost.app.backUp();
    await anna.app.groups.removeMember(groupId, lost.orvelId);
    await moveOn(ben, dora, emil);
    await lost.stop();
    for (const name of away) await all[name].stop();
    const others = [anna, ben, dora, emil].filter(({ isOn }) => isOn);
    for (const { app } of others) await app.overhear();

    const carla = await startPhone({ relays });
    await carla.app.overhear();
    carla.orvelId = await carla.app.restore(backup);
    for (const { app } of others) {
      await until(async () =>
        (await app.overheard(groupId)).includes(`"senderId":"${carla.orvelId}"`),
      );
    }
    if (isTold) await until(async () => (await groupAt(carla))?.removed);
    await expectNothingNew(carla, ...others);
    expect(await groupAt(carla)).toMatchObject({ name: "Friends", removed: isTold || undefined });
  },
);

test("a former admin who brings an old list learns nothing new, nor does a second phone of hers in it", async () => {
  const { relays, groupId, groupAt, moveOn, expectNothingNew, ...phones } = await startGroup();
  const { anna, ben, dora, emil } = phones;
  const second = await startPhone({ relays, name: "Dora's other phone" });
  await anna.scan(second);
  for (const { app } of [dora, second]) await app.overhear();
  const { members = [], counts } = (await groupAt(dora)) ?? {};
  const people = { ...counts?.people, [second.orvelId]: 1, [dora.orvelId]: 9 };
  const change = { members: [...members, second.orvelId], counts: { info: 9, people } };
  const old = await dora.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  await anna.app.groups.removeMember(groupId, dora.orvelId);
  await moveOn(ben, emil);

  await dora.app.sendPayload(anna.orvelId, old);
  await until(() => second.app.overheard(groupId));
  for (const phone of [dora, second]) await expectNothingNew(phone, anna);
  const { members: now } = (await groupAt(anna)) ?? {};
  expect(now).not.toContain(second.orvelId);
  expect(now).not.toContain(dora.orvelId);
});

test("who is in by the word of a former admin alone learns that, and of no new roles", async () => {
  const { groupId, groupAt, moveOn, expectNothingNew, ...phones } = await startGroup();
  const { anna, ben, carla, dora, emil, eve } = phones;
  await anna.app.groups.removeMember(groupId, carla.orvelId);
  for (const phone of [carla, dora]) {
    await until(async () => (await groupAt(phone))?.counts?.people[carla.orvelId] === 2);
  }
  const { members = [], counts } = (await groupAt(dora)) ?? {};
  const people = { ...counts?.people, [carla.orvelId]: 47 };
  const change = { members: [...members, carla.orvelId], counts: { info: 0, people } };
  const lie = await dora.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  await dora.app.sendPayload(carla.orvelId, lie);
  await until(async () => !(await groupAt(carla))?.removed);
  await carla.app.overhear();
  await anna.app.groups.setMemberRole(groupId, dora.orvelId, "member");
  await moveOn(ben, dora, emil);
  await anna.app.groups.setMemberRole(groupId, eve.orvelId, "admin");

  await carla.app.writeToGroup(groupId, "Am I in?");
  await until(async () => (await groupAt(carla))?.removed);
  await expectNothingNew(carla, anna, ben, dora, emil);
  expect(await groupAt(carla)).toMatchObject({ name: "Friends", admins: [ben.orvelId] });

  // The whole roles count for her as soon as she is back.
  await anna.app.groups.addMember(groupId, carla.orvelId);
  await until(async () => (await groupAt(carla))?.admins?.includes(eve.orvelId));
  expect(await groupAt(carla)).toMatchObject({ name: NEW_NAME, removed: undefined });
});
