import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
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

test("killed while a group is left, a phone is still in it, or has nothing of it", async () => {
  const phone = await startPhone({ name: "Anna" });
  const startToLeave = async () => {
    const groupId = await phone.app.makeGroup("Friends", ["04H-MASW-9NF6"]);
    await phone.app.schedulePost(groupId, "Later", Date.now() + DAY_MS);
    return { groupId, leave: () => phone.app.groups.leaveGroup(groupId) };
  };
  const { leave } = await startToLeave();
  const before = await phone.app.countWrites();
  await leave();
  const writes = (await phone.app.countWrites()) - before;
  const outcomes = new Set<string>();
  for (let moment = 1; moment < writes; moment += 4) {
    const { groupId, ...leaving } = await startToLeave();
    await phone.app.dieAfter(moment);
    await leaving.leave().catch(() => {});
    await phone.kill();
    await phone.start();
    const jobs = await phone.app.db.loadOutboxJobs();
    const isTold = jobs.some(({ jobId }) => jobId.startsWith(`[group:left] ${groupId}`));
    if (isTold) await until(async () => !(await phone.app.db.getGroup(groupId)));
    const group = await phone.app.db.getGroup(groupId);
    const texts = await phone.app.texts(groupId);
    const posts = (await phone.app.db.loadAllScheduled()).filter((one) => one.groupId === groupId);
    const found = [group && !group.removed, texts.length, posts.length];
    expect([moment, ...found]).toEqual([moment, ...(isTold ? [null, 0, 0] : [true, 1, 1])]);
    outcomes.add(isTold ? "gone" : "whole");
  }
  expect([...outcomes].sort()).toEqual(["gone", "whole"]);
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

test("votes that arrive while the phone dies count once", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna", hasSlowStorage: true });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId]);
  await until(async () => ben.app.db.getGroup(groupId));
  const polls = Array.from({ length: 6 }, (_, i) => `poll-${i}`);
  for (const [i, poll] of polls.entries()) {
    await ben.app.vote(groupId, poll, 0);
    await pause(60 + 40 * i);
    await anna.kill();
    await anna.start();
  }
  await ben.app.write(anna.orvelId, "the last one");
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("the last one"));
  const counted = (await anna.app.db.loadPolls()).map(({ id, votes }) => [id, ...votes]);
  expect(counted.sort()).toEqual(polls.map((id) => [id, 1]));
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

test("roles that the owner gives hold everywhere, whoever signed the list, and end with a removal", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  const roles = async ({ app }: Phone) => {
    const { admins = [], moderators = [] } = (await app.db.getGroup(groupId)) ?? {};
    return [admins, moderators];
  };
  const allSee = (...expected: string[][]) =>
    until(async () => {
      for (const phone of [anna, carla, dora]) expect(await roles(phone)).toEqual(expected);
      return true;
    });
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  await allSee([ben.orvelId], []);
  await until(async () => (await roles(ben))[0]?.length);
  await ben.app.groups.renameGroup(groupId, "Pals");
  await until(async () => (await anna.app.db.getGroup(groupId))?.name === "Pals");
  await anna.app.groups.setMemberRole(groupId, carla.orvelId, "mod");
  await allSee([ben.orvelId], [carla.orvelId]);

  await anna.app.groups.removeMember(groupId, ben.orvelId);
  await until(async () => (await membersOf(carla, groupId)).length === 3);
  await carla.app.groups.addMember(groupId, ben.orvelId);
  await until(async () => (await membersOf(dora, groupId)).length === 4);
  await allSee([], [carla.orvelId]);
});

test("a member with a modified app takes nobody out, and can't keep the others from changing the group", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  const { members = [], counts } = (await ben.app.db.getGroup(groupId)) ?? {};
  const forged = await ben.app.groupPayloadOf(
    groupId,
    { body: "[group:meta]" },
    {
      name: "Mine",
      members: members.filter((id) => id !== carla.orvelId),
      counts: { info: 1_000_000, people: { ...counts?.people, [carla.orvelId]: 1_000_000 } },
    },
  );
  const farewell = await ben.app.groupPayloadOf(groupId, { body: "[group:left]", left: true });
  farewell.counts.people[ben.orvelId] = 4_000_000;
  for (const payload of [forged, farewell]) {
    await ben.app.sendPayload(anna.orvelId, payload);
  }
  await until(async () => !(await membersOf(anna, groupId)).includes(ben.orvelId));
  expect(await membersOf(anna, groupId)).toEqual(idsOf(anna, carla));
  await anna.app.groups.renameGroup(groupId, "Ours");
  await until(async () => (await carla.app.db.getGroup(groupId))?.name === "Ours");
  await anna.app.groups.addMember(groupId, ben.orvelId);
  await until(async () => (await membersOf(carla, groupId)).length === 3);
});

test("only admins write where the owner wants it so", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben");
  const [anna, ben] = phones as [Phone, Phone];
  await anna.app.groups.setGroupPermission(groupId, { whoCanSend: "admins" });
  const isKnown = async () => (await ben.app.db.getGroup(groupId))?.permissions?.whoCanSend;
  await until(async () => (await isKnown()) === "admins");
  await expect(ben.app.writeToGroup(groupId, "me too")).rejects.toThrow("group_admins_only");
  await ben.app.sendPayload(anna.orvelId, await ben.app.groupPayloadOf(groupId, { body: "spam" }));
  await ben.app.write(anna.orvelId, "the last one");
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("the last one"));
  expect(await anna.app.texts(groupId)).toEqual(["Group created: Friends"]);
});

test("a plain member may change the name, and nothing else, while the owner wants it so", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  const isCalled = (name: string, ...those: Phone[]) =>
    until(async () => {
      const groups = await Promise.all(those.map(({ app }) => app.db.getGroup(groupId)));
      return groups.every((group) => group?.name === name);
    });
  const rightAt = async ({ app }: Phone) =>
    (await app.db.getGroup(groupId))?.permissions?.whoCanEditInfo;
  await anna.app.groups.setGroupPermission(groupId, { whoCanEditInfo: "everyone" });
  await until(async () => (await Promise.all(phones.map(rightAt))).every((r) => r === "everyone"));
  await ben.app.groups.renameGroup(groupId, "Hikers");
  await isCalled("Hikers", ...phones);
  await ben.app.groups.removeMember(groupId, dora.orvelId);
  expect(await membersOf(ben, groupId)).toHaveLength(4);

  // With a modified app, to one phone alone: that holds until the owner has removed the member.
  const counts = { people: { [dora.orvelId]: 2 }, info: 9 };
  const change = { name: "Mine", members: idsOf(anna, ben, carla), counts };
  const lie = await ben.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  await ben.app.sendPayload(carla.orvelId, lie);
  await isCalled("Mine", carla);
  expect(await membersOf(carla, groupId)).toHaveLength(4);
  await anna.app.groups.removeMember(groupId, ben.orvelId);
  await isCalled("Hikers", anna, carla, dora);
  await ben.app.sendPayload(carla.orvelId, { ...lie, body: "Hello" });
  await anna.app.groups.renameGroup(groupId, "Climbers");
  await isCalled("Climbers", carla, dora);
});

test("a new picture arrives, though a new name follows before there is a network", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben");
  const [anna, ben] = phones as [Phone, Phone];
  const pictureAt = async ({ app }: Phone) => (await app.db.getGroup(groupId))?.avatarImage;
  await anna.app.groups.updateGroupAvatar(groupId, "\u{1F525}");
  await until(async () => (await pictureAt(ben)) === "\u{1F525}");
  await anna.cut();
  await anna.app.groups.updateGroupAvatar(groupId, "\u{1F451}");
  await anna.app.groups.renameGroup(groupId, "Kings");
  await anna.restore();
  await until(async () => (await ben.app.db.getGroup(groupId))?.name === "Kings");
  expect(await pictureAt(ben)).toBe("\u{1F451}");
});

test("whoever is added by one admin while another one changes the picture gets it too", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  const eve = await startPhone({ relays, name: "Eve" });
  await carla.scan(eve);
  for (const { app, orvelId } of [ben, carla]) {
    await anna.app.groups.setMemberRole(groupId, orvelId, "admin");
    await until(async () => (await app.db.getGroup(groupId))?.admins?.includes(orvelId));
  }
  await ben.cut();
  await ben.app.groups.updateGroupAvatar(groupId, "\u{1F451}");
  await carla.app.groups.addMember(groupId, eve.orvelId);
  await until(async () => (await membersOf(anna, groupId)).includes(eve.orvelId));
  await ben.restore();
  for (const { app } of [anna, carla, eve]) {
    await until(async () => (await app.db.getGroup(groupId))?.avatarImage === "\u{1F451}");
  }
});

test("what an admin on another relay changes reaches those whom it doesn't know", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  const [carla, dora] = await startPhones(relays, "Carla", "Dora");
  for (const phone of [ben, carla, dora]) await anna.scan(phone);
  const others = [ben, carla, dora].map(({ orvelId }) => orvelId);
  const groupId = await anna.app.makeGroup("Friends", others);
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  for (const { app } of [ben, carla, dora]) {
    await until(async () => (await app.db.getGroup(groupId))?.admins?.length);
  }
  await ben.app.groups.removeMember(groupId, dora.orvelId);
  await until(async () => (await membersOf(carla, groupId)).length === 3);
  await until(async () => (await dora.app.db.getGroup(groupId))?.removed);
});

test("a moderator's list that tells of an admin's removal first doesn't undo it", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  await anna.app.groups.setMemberRole(groupId, carla.orvelId, "mod");
  for (const { app } of [ben, carla]) {
    await until(async () => (await app.db.getGroup(groupId))?.moderators?.length);
  }
  await ben.cut();
  await ben.app.groups.removeMember(groupId, dora.orvelId);
  const { members, counts } = (await ben.app.db.getGroup(groupId)) ?? {};
  const change = { name: "Told", members, counts: { info: 1, people: counts?.people } };
  const told = await carla.app.groupPayloadOf(groupId, { body: "[group:meta]" }, change);
  await carla.app.sendPayload(anna.orvelId, told);
  await until(async () => (await anna.app.db.getGroup(groupId))?.name === "Told");
  await ben.restore();
  await until(async () => (await membersOf(anna, groupId)).length === 3);
});

test("a new picture holds everywhere, though a text overtakes it and the name changes at once", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await ben.scan(carla);
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  await anna.app.groups.updateGroupAvatar(groupId, "\u{1F525}");
  const groupAt = async ({ app }: Phone) => app.db.getGroup(groupId);
  await until(async () => (await groupAt(ben))?.admins && (await groupAt(ben))?.avatarImage);
  await until(async () => (await groupAt(carla))?.avatarImage);

  const counts = { ...(await groupAt(ben))?.counts, info: 2, picture: 2 };
  const text = await ben.app.groupPayloadOf(groupId, { body: "Look" }, { counts });
  await ben.app.sendPayload(carla.orvelId, text);
  await until(async () => (await carla.app.texts(groupId)).includes("Ben: Look"));
  await Promise.all([anna.cut(), ben.cut()]);
  await ben.app.groups.updateGroupAvatar(groupId, "\u{1F451}");
  await anna.app.groups.renameGroup(groupId, "Kings");
  await Promise.all([anna.restore(), ben.restore()]);
  for (const phone of phones) {
    await until(async () => {
      expect(await groupAt(phone)).toMatchObject({ name: "Kings", avatarImage: "\u{1F451}" });
      return true;
    });
  }
});

test("somebody whom the owner keeps out hears of it, and somebody new hears the newest roles", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  const eve = await startPhone({ relays, name: "Eve" });
  for (const phone of [carla, eve]) await ben.scan(phone);
  await ben.scan(dora);
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "mod");
  await anna.app.groups.setMemberRole(groupId, carla.orvelId, "mod");
  await until(async () => (await ben.app.db.getGroup(groupId))?.moderators?.length === 2);

  await anna.cut();
  await anna.app.groups.setMemberRole(groupId, carla.orvelId, "admin");
  await ben.app.groups.addMember(groupId, eve.orvelId);
  await until(() => eve.app.db.getGroup(groupId));
  await anna.restore();
  await until(async () => (await eve.app.db.getGroup(groupId))?.admins?.[0] === carla.orvelId);

  await anna.app.groups.removeMember(groupId, dora.orvelId);
  await until(async () => !(await membersOf(ben, groupId)).includes(dora.orvelId));
  await ben.cut();
  await anna.app.groups.setMemberRole(groupId, ben.orvelId, "member");
  await ben.app.groups.addMember(groupId, dora.orvelId);
  await ben.restore();
  await until(async () => {
    const { counts, removed } = (await dora.app.db.getGroup(groupId)) ?? {};
    return counts?.people[dora.orvelId] === 4 && removed;
  });
  await expect(dora.app.writeToGroup(groupId, "Hello?")).rejects.toThrow("group_removed");
});

test("a stranger's group under the same ID keeps nobody out of the real one", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Carla");
  const [anna, carla] = phones as [Phone, Phone];
  const [ben, eve] = await startPhones(relays, "Ben", "Eve");
  await anna.scan(ben);
  await eve.scan(ben);
  const ownerAt = async ({ app }: Phone) => (await app.db.getGroup(groupId))?.adminId;
  const trap = await eve.app.makeGroup("Friends", [ben.orvelId, carla.orvelId]);
  const invite = () => eve.app.groupPayloadOf(trap, { body: "Welcome" }, { id: groupId });
  await eve.app.sendPayload(ben.orvelId, await invite());
  await until(async () => (await ownerAt(ben)) === eve.orvelId);

  await anna.app.groups.addMember(groupId, ben.orvelId);
  await anna.app.writeToGroup(groupId, "Ben is here");
  await until(async () => (await carla.app.texts(groupId)).includes("Anna: Ben is here"));
  expect(await ownerAt(ben)).toBe(eve.orvelId);
  await ben.app.groups.leaveGroup(groupId);
  await until(async () => (await ben.app.texts(groupId)).includes("Anna: Ben is here"));
  expect(await ownerAt(ben)).toBe(anna.orvelId);

  await eve.app.sendPayload(ben.orvelId, await invite());
  await ben.app.writeToGroup(groupId, "Thanks");
  await until(async () => (await anna.app.texts(groupId)).includes("Ben: Thanks"));
  expect(await ownerAt(ben)).toBe(anna.orvelId);
});

test("whoever is added on a new phone hears of it, though the first message can't be read there", async () => {
  const relays = await startRelays();
  const [lost, ben] = await startPhones(relays, "Anna", "Ben");
  await lost.scan(ben);
  await lost.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(lost.orvelId)).includes("hello"));
  await ben.app.write(lost.orvelId, "hi");
  await until(async () => (await lost.app.texts(ben.orvelId)).includes("hi"));
  const groupId = await ben.app.makeGroup("Hikers", []);
  const backup = await lost.app.backUp();
  await lost.stop();

  const anna = await startPhone({ relays });
  await anna.app.restore(backup);
  await ben.app.groups.addMember(groupId, lost.orvelId);
  await until(async () => anna.app.db.getGroup(groupId));
  expect(await membersOf(anna, groupId)).toEqual(idsOf(lost, ben));
});
