import { expect, test } from "vitest";
import { type Phone, startPhone } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

/** Two in a group that the first one has made. */
async function startPair() {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId]);
  await until(async () => ben.app.db.getGroup(groupId));
  return { relays, anna, ben, groupId };
}

const reads = ({ app }: Phone, groupId: string, text: string) =>
  until(async () => (await app.texts(groupId)).includes(text));

test("texts that look like the app's own messages arrive as texts, and count as nothing else", async () => {
  const { anna, ben, groupId } = await startPair();
  const texts = ["[group: read this]", "[vote: for Ben]", "[vote:Ben:3 times]", "[group:meta]"];
  for (const text of texts) await anna.app.writeToGroup(groupId, text);
  for (const text of texts) await reads(ben, groupId, `Anna: ${text}`);
  expect(await anna.app.texts(groupId)).toEqual(expect.arrayContaining(texts));

  // As earlier versions send them.
  for (const body of ["[group: hello]", "[vote: for Anna]"]) {
    await anna.app.sendPayload(ben.orvelId, await anna.app.groupPayloadOf(groupId, { body }));
    await reads(ben, groupId, `Anna: ${body}`);
  }
});

test("no field of a message but its group and its text can cost it", async () => {
  const { anna, ben, groupId } = await startPair();
  const long = "n".repeat(300);
  const payload = await anna.app.groupPayloadOf(groupId, { body: "long name" }, { name: long });
  await anna.app.sendPayload(ben.orvelId, payload);
  await reads(ben, groupId, "Anna: long name");
  expect((await ben.app.db.getGroup(groupId))?.name).toBe("Friends");

  const other = { id: "group_other", name: long };
  const first = await anna.app.groupPayloadOf(groupId, { body: "new group" }, other);
  await anna.app.sendPayload(ben.orvelId, first);
  await reads(ben, other.id, "Anna: new group");
  expect((await ben.app.db.getGroup(other.id))?.name).toBe("n".repeat(256));

  const plain = await anna.app.groupPayloadOf(groupId, { body: "" });
  const damage = { groupName: 7, members: [groupId], counts: 1, admins: {}, senderName: null };
  await anna.app.sendPayload(ben.orvelId, { ...plain, ...damage, body: "damaged" });
  await until(async () =>
    (await ben.app.texts(groupId)).some((text) => text.endsWith(": damaged")),
  );
});

test("only people become members, and what an earlier version let in goes again", async () => {
  const { anna, ben, groupId } = await startPair();
  await expect(anna.app.groups.addMember(groupId, groupId)).rejects.toThrow("not_a_person");
  await expect(anna.app.makeGroup("Others", [groupId])).rejects.toThrow("not_a_person");

  const group = await anna.app.db.getGroup(groupId);
  if (!group) throw new Error();
  const members = [...group.members, groupId];
  const counts = { info: 1, people: { ...group.counts?.people, [groupId]: 1 } };
  const name = "n".repeat(300);
  await anna.app.db.saveGroup({ ...group, members, counts, name, admins: [groupId, ben.orvelId] });
  await anna.restart();
  await until(async () => (await ben.app.db.getGroup(groupId))?.name === "n".repeat(256));
  for (const { app } of [anna, ben]) {
    const { members: left, counts: counted, admins } = (await app.db.getGroup(groupId)) ?? {};
    expect(admins).toEqual([ben.orvelId]);
    expect(left).toEqual(group.members);
    expect(Object.keys(counted?.people ?? {}).sort()).toEqual([...group.members].sort());
  }
});

test("a name with characters that no database keeps costs the group nothing", async () => {
  const { anna, ben } = await startPair();
  const groupId = await anna.app.makeGroup("Tea\0 \ud83d", [ben.orvelId]);
  await until(async () => (await ben.app.db.getGroup(groupId))?.name === "Tea");
  await anna.app.groups.renameGroup(groupId, "Coffee\0!");
  await until(async () => (await ben.app.db.getGroup(groupId))?.name === "Coffee !");
});

test("what several have written while a phone was off stands there in its order, though it dies reading", async () => {
  const { relays, anna, ben, groupId } = await startPair();
  const carl = await startPhone({ relays, name: "Carl", hasSlowStorage: true });
  for (const phone of [anna, ben]) await phone.scan(carl);
  await anna.app.groups.addMember(groupId, carl.orvelId);
  const write = async ({ app }: Phone, text: string) => {
    await app.writeToGroup(groupId, text);
    await until(async () => (await app.db.countOutboxJobs()) === 0);
    return text;
  };
  await until(async () => (await ben.app.db.getGroup(groupId))?.members.includes(carl.orvelId));
  for (const phone of [anna, ben])
    await reads(
      carl,
      groupId,
      `${await phone.app.identity.displayName()}: ${await write(phone, "welcome")}`,
    );
  await carl.stop();

  const written: string[] = [];
  for (let i = 0; i < 40; i++) written.push(await write(i % 20 < 10 ? anna : ben, `text ${i}`));
  const arrived = async () =>
    (await carl.app.texts(groupId))
      .map((text) => text.slice(text.indexOf(": ") + 2))
      .slice(-written.length);
  await carl.start();
  await until(async () => (await arrived()).includes("text 12"));
  await carl.kill();
  await carl.start();
  await until(async () => (await arrived()).includes("text 39"));
  expect(await arrived()).toEqual(written);
});
