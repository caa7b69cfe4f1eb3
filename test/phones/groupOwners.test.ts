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

test("an owner whose app counts nobody decides who is in the group and how it is called", async () => {
  const relays = await startRelays();
  const [anna, ben, carla, dora] = await startPhones(relays, "Anna", "Ben", "Carla", "Dora");
  const others = [ben, carla, dora];
  for (const phone of others) await anna.scan(phone);
  const groupId = await anna.app.makeGroup("Friends", []);
  /** As her app sends it to all, also to whoever is out. */
  const tell = async (name: string, ...members: Phone[]) => {
    const ids = [anna, ...members].map(({ orvelId }) => orvelId);
    const change = { name, members: ids };
    const content = { body: "[group:meta]" };
    const { counts: _, ...payload } = await anna.app.groupPayloadOf(groupId, content, change);
    for (const { orvelId } of others) await anna.app.sendPayload(orvelId, payload);
  };
  const isAsTold = (name: string, members: Phone[], hearing = members) =>
    until(async () => {
      const ids = [anna, ...members].map(({ orvelId }) => orvelId).toSorted();
      for (const { app } of hearing) {
        const group = await app.db.getGroup(groupId);
        expect([group?.name, group?.members.toSorted()]).toEqual([name, ids]);
      }
      return true;
    });

  await tell("Friends", ben, carla, dora);
  await isAsTold("Friends", others);
  await carla.cut();
  await tell("Hikers", ben, carla);
  await isAsTold("Hikers", [ben, carla], [ben]);
  await tell("Climbers", ben, carla, dora);
  await tell("Hikers", ben, carla);
  relays.official.deliverTwice();
  await carla.restore();
  await isAsTold("Hikers", [ben, carla]);
  await until(async () => (await dora.app.db.getGroup(groupId))?.removed);
  await anna.stop();
  await ben.app.writeToGroup(groupId, "Without Dora");
  await until(async () => (await carla.app.texts(groupId)).includes("Ben: Without Dora"));
  expect(await dora.app.texts(groupId)).toEqual([]);
});

/** Nobody has them, and no relay knows them. */
const strangers = Array.from({ length: 70 }, (_, i) => `AAA-AAAA-${String(i).padStart(4, "0")}`);

test.each([
  ["a small group", []],
  ["a large one, whose texts name no members", strangers],
])(
  "an owner who has nothing left but the words gets %s back, though it has no admins",
  async (_, others) => {
    const relays = await startRelays();
    const [lost, ben, carla, dora] = await startPhones(relays, "Anna", "Ben", "Carla", "Dora");
    const friends = [ben, carla, dora];
    for (const phone of friends) await lost.scan(phone);
    const ids = friends.map(({ orvelId }) => orvelId);
    const groupId = await lost.app.makeGroup("Friends", [...ids, ...others]);
    await hears(friends, groupId, lost.orvelId, true);
    await lost.app.groups.removeMember(groupId, dora.orvelId);
    await hears([ben, carla], groupId, dora.orvelId, false);
    const phrase = await lost.app.recoveryPhrase();
    await lost.stop();

    const anna = await startPhone({ relays });
    anna.orvelId = await anna.app.restoreFromPhrase(phrase);
    await anna.isOnline();
    await anna.scan(ben);
    await anna.app.write(ben.orvelId, "I am back");
    await hears([anna], groupId, ben.orvelId, true);
    await hears([anna], groupId, dora.orvelId, false);
    await anna.app.groups.removeMember(groupId, carla.orvelId);
    await hears([ben], groupId, carla.orvelId, false);
  },
);

test("an old list from somebody removed since holds until the owner has met another member again", async () => {
  const relays = await startRelays();
  const [lost, ben, dora] = await startPhones(relays, "Anna", "Ben", "Dora");
  for (const phone of [ben, dora]) await lost.scan(phone);
  const groupId = await lost.app.makeGroup("Friends", [ben.orvelId, dora.orvelId]);
  await hears([ben, dora], groupId, lost.orvelId, true);
  const { adminSig, countsSig } = await until(() => dora.app.db.loadOwnersList(groupId));
  const content = { body: "[group:meta]" };
  const { metaSignerId: _, ...payload } = await dora.app.groupPayloadOf(groupId, content);
  const counts = { ...payload.counts, ownerSig: countsSig };
  await lost.app.groups.removeMember(groupId, dora.orvelId);
  await hears([ben], groupId, dora.orvelId, false);
  const phrase = await lost.app.recoveryPhrase();
  await lost.stop();

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restoreFromPhrase(phrase);
  await anna.isOnline();
  await anna.scan(dora);
  await anna.app.write(dora.orvelId, "I am back");
  await until(async () => (await dora.app.texts(anna.orvelId)).includes("I am back"));
  await dora.app.sendPayload(anna.orvelId, { ...payload, adminSig, counts });
  await hears([anna], groupId, dora.orvelId, true);
  await anna.scan(ben);
  await hears([anna], groupId, dora.orvelId, false);
});

/** Ben and Dora are admins. Ben's phone tells single others that it has added Carla. */
async function startAddition(farName?: string) {
  const relays = await startRelays();
  const start = (name: string) =>
    startPhone({ relays, name, home: name === farName ? relays.selfHosted : undefined });
  const phones = await Promise.all(["Anna", "Ben", "Carla", "Dora"].map(start));
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  for (const phone of [ben, carla, dora]) await anna.scan(phone);
  for (const phone of [carla, dora]) await ben.scan(phone);
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId, dora.orvelId]);
  for (const { orvelId } of [ben, dora]) {
    await anna.app.groups.setMemberRole(groupId, orvelId, "admin");
  }
  for (const { app } of [ben, dora]) {
    await until(async () => (await app.db.getGroup(groupId))?.admins?.length === 2);
  }
  const members = [...(await membersAt(ben, groupId)), carla.orvelId];
  const people = Object.fromEntries(members.map((id) => [id, 1]));
  const change = { members, counts: { people, info: 0 } };
  const addition = await ben.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  const tell = async (phone: Phone) => {
    await ben.app.sendPayload(phone.orvelId, addition);
    await hears([phone], groupId, carla.orvelId, true);
  };
  return { anna, carla, dora, groupId, tell };
}

test.each([
  ["the admin", "Dora"],
  ["the removed one", "Carla"],
])(
  "whom an admin removes hears it from the owner, with %s on another relay",
  async (_, farName) => {
    const { carla, dora, groupId, tell } = await startAddition(farName);
    await tell(carla);
    await tell(dora);
    await dora.app.groups.removeMember(groupId, carla.orvelId);
    await hears([carla], groupId, carla.orvelId, false);
  },
);

test("who hears of their removal before they hear of the group hears it again from the owner", async () => {
  const { anna, carla, dora, groupId, tell } = await startAddition();
  await anna.cut();
  await tell(dora);
  await carla.app.overhear();
  await dora.app.groups.removeMember(groupId, carla.orvelId);
  await until(() => carla.app.overheard(groupId));
  await tell(carla);
  await anna.restore();
  await hears([carla], groupId, carla.orvelId, false);
});
