import { expect, test } from "vitest";
import { type Phone, startPhone } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const DAY_MS = 86_400_000;

/** All of them know the first one, who makes a group with them. */
async function startGroup(relays: Relays, ...names: string[]) {
  const phones = await Promise.all(names.map((name) => startPhone({ relays, name })));
  const [owner, ...others] = phones as [Phone, ...Phone[]];
  for (const phone of others) await owner.scan(phone);
  const groupId = await owner.app.makeGroup(
    "Friends",
    others.map(({ orvelId }) => orvelId),
  );
  await until(async () => {
    const found = await Promise.all(phones.map(({ app }) => app.db.getGroup(groupId)));
    return found.every(Boolean);
  });
  return { phones, groupId };
}

const membersOf = async ({ app }: Phone, groupId: string) =>
  [...((await app.db.getGroup(groupId))?.members ?? [])].sort();

const idsOf = (...phones: (Phone | undefined)[]) => phones.map((p) => p?.orvelId ?? "").sort();

test("what one writes, all others read, and strangers stay strangers", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await ben.app.writeToGroup(groupId, "Hello");
  for (const phone of [anna, carla]) {
    await until(async () => (await phone.app.texts(groupId)).includes("Ben: Hello"));
  }
  await until(async () => {
    const own = (await ben.app.db.loadMessagesByChat(groupId)).at(-1);
    return own?.deliveryStatus === "sent";
  });
  const known = await carla.app.contacts.get(ben.orvelId);
  expect(known).toMatchObject({ pending: true, hidden: true });

  await ben.app.contacts.addByOrvelId(carla.orvelId);
  await ben.app.write(carla.orvelId, "Just us");
  await until(async () => !(await carla.app.contacts.get(ben.orvelId))?.hidden);
  expect(await carla.app.contacts.get(ben.orvelId)).toMatchObject({ pending: true });
});

test("whoever is removed gets nothing more, and who leaves while offline is out everywhere", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  await anna.app.groups.removeMember(groupId, ben.orvelId);
  await until(async () => (await ben.app.db.getGroup(groupId))?.removed);
  await until(async () => (await membersOf(carla, groupId)).length === 3);
  await carla.app.writeToGroup(groupId, "Without Ben");
  await until(async () => (await dora.app.texts(groupId)).includes("Carla: Without Ben"));
  expect(await ben.app.texts(groupId)).not.toContain("Carla: Without Ben");

  await dora.cut();
  await dora.app.groups.leaveGroup(groupId);
  expect(await dora.app.db.getGroup(groupId)).toBeNull();
  await relays.jump(2 * DAY_MS);
  await dora.restore();
  await dora.restart();
  for (const phone of [anna, carla]) {
    await until(async () => (await membersOf(phone, groupId)).length === 2);
    expect(await membersOf(phone, groupId)).toEqual(idsOf(anna, carla));
  }

  await anna.app.groups.addMember(groupId, dora.orvelId);
  await until(async () => dora.app.db.getGroup(groupId));
  await anna.app.groups.addMember(groupId, ben.orvelId);
  await until(async () => !(await ben.app.db.getGroup(groupId))?.removed);
  await anna.app.groups.dissolveGroup(groupId);
  for (const { app } of phones) await until(async () => !(await app.db.getGroup(groupId)));
});

test("an admin away for three weeks adds somebody, and brings nobody back", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  const eve = await startPhone({ relays, name: "Eve" });
  await ben.scan(eve);
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  await until(async () => (await ben.app.db.getGroup(groupId))?.admins?.length);
  await ben.cut();
  await anna.app.groups.removeMember(groupId, carla.orvelId);
  await until(async () => (await carla.app.db.getGroup(groupId))?.removed);
  await relays.jump(21 * DAY_MS);
  await ben.app.groups.addMember(groupId, eve.orvelId);
  await ben.restore();
  for (const phone of [anna, ben, dora, eve]) {
    await until(async () => {
      const members = (await phone.app.db.getGroup(groupId))?.members ?? [];
      return members.includes(eve.orvelId) && !members.includes(carla.orvelId);
    });
    expect(await membersOf(phone, groupId)).toEqual(idsOf(anna, ben, dora, eve));
  }
});

test("a vote cast without a network counts on all phones later, and only once", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await anna.app.writeToGroup(groupId, "[poll:Lunch?:Soup|Salad]", "poll-1");
  await until(async () => ben.app.db.getMessage("poll-1"));
  await ben.cut();
  await ben.app.vote(groupId, "poll-1", 1);
  await ben.restart();
  await ben.app.polls.hydrate();
  await ben.app.vote(groupId, "poll-1", 0); // has voted
  await ben.restore();
  await carla.app.vote(groupId, "poll-1", 0);
  for (const { app } of phones) {
    await until(async () => {
      const poll = (await app.db.loadPolls()).find(({ id }) => id === "poll-1");
      return poll?.votes[0] === 1 && poll.votes[1] === 1;
    });
  }
});

test("a removed admin with a modified app changes nothing, and nobody sees what it writes", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await ben.scan(carla);
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  await until(async () => (await ben.app.db.getGroup(groupId))?.admins?.length);
  await until(async () => (await carla.app.db.getGroup(groupId))?.admins?.length);

  const { members = [], counts } = (await ben.app.db.getGroup(groupId)) ?? {};
  const own = { [ben.orvelId]: 99, [carla.orvelId]: 98 };
  const claims = [
    [{ body: "still here" }, {}],
    [{ body: "[vote:poll-1:0:a:b]" }, {}],
    [{ body: "[group:meta]" }, {}],
    [
      { body: "[group:meta]" },
      {
        name: "Mine",
        members: members.filter((id) => id !== carla.orvelId),
        counts: { info: 99, people: { ...counts?.people, ...own } },
      },
    ],
    [{ body: "[group:dissolved]", dissolve: { adminId: ben.orvelId, dissolveSig: "x" } }, {}],
  ] as const;
  const payloads = await Promise.all(
    claims.map(([content, change]) => ben.app.groupPayloadOf(groupId, content, change)),
  );
  await anna.app.groups.removeMember(groupId, ben.orvelId);
  await until(async () => (await membersOf(carla, groupId)).length === 2);
  const before = await anna.app.texts(groupId);
  for (const { orvelId } of [anna, carla]) {
    for (const payload of payloads) await ben.app.sendPayload(orvelId, payload);
    await ben.app.write(orvelId, "the last one");
  }
  for (const phone of [anna, carla]) {
    await until(async () => (await phone.app.texts(ben.orvelId)).includes("the last one"));
    expect(await phone.app.texts(groupId)).toHaveLength(before.length);
    expect(await phone.app.db.getGroup(groupId)).toMatchObject({ name: "Friends" });
    expect(await membersOf(phone, groupId)).toEqual(idsOf(anna, carla));
    expect(await phone.app.db.loadPolls()).toEqual([]);
  }
});
