import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const HOUR_MS = 3_600_000;

const hears = (phone: Phone, from: Phone, text: string) =>
  until(async () => (await phone.app.texts(from.orvelId)).includes(text));

async function talk(anna: Phone, ben: Phone, times: number, word = "text"): Promise<void> {
  for (let i = 0; i < times; i++) {
    const [from, to] = i % 2 ? [ben, anna] : [anna, ben];
    await from.app.write(to.orvelId, `${word} ${i}`);
    await hears(to, from, `${word} ${i}`);
  }
}

test.each(["official", "selfHosted"] as const)(
  "a text for seven arrives at nine, once, though the contact was added anew meanwhile: %s relay",
  async (home) => {
    const relays = await startRelays();
    const anna = await startPhone({ relays, name: "Anna" });
    const ben = await startPhone({ relays, name: "Ben", home: relays[home] });
    await anna.scan(ben);
    await ben.scan(anna);
    await talk(anna, ben, 2, "hello");

    await anna.app.schedule(ben.orvelId, "good morning", Date.now() + 8 * HOUR_MS);
    await talk(anna, ben, 100);
    await ben.app.contacts.removeContact(anna.orvelId);
    await ben.scan(anna);
    await anna.stop();
    await relays.jump(10 * HOUR_MS);
    await anna.start();

    await hears(ben, anna, "good morning");
    await anna.app.write(ben.orvelId, "and more");
    await hears(ben, anna, "and more");
    const texts = await ben.app.texts(anna.orvelId);
    expect(texts.filter((text) => text === "good morning")).toHaveLength(1);
    await until(async () => (await anna.app.scheduled.scheduled())[0]?.status === "sent");
    expect((await anna.app.db.loadMessagesByChat(ben.orvelId)).at(-2)).toMatchObject({
      body: "good morning",
      direction: "out",
    });
  },
);

test("a phone that dies at any moment of sending loses and doubles nothing", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna", hasSlowStorage: true });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  await ben.scan(anna);
  await talk(anna, ben, 2, "hello");

  const texts = Array.from({ length: 8 }, (_, i) => `scheduled ${i}`);
  for (const [i, text] of texts.entries()) {
    const dueAt = Date.now() + 200;
    await anna.app.schedule(ben.orvelId, text, dueAt);
    await pause(dueAt - Date.now() + 45 * i);
    await anna.kill();
    await anna.start();
  }
  await hears(ben, anna, texts.at(-1) ?? "");
  await until(async () =>
    (await anna.app.scheduled.scheduled()).every(({ status }) => status === "sent"),
  );
  await talk(anna, ben, 2, "goodbye");
  for (const [phone, peer] of [
    [anna, ben],
    [ben, anna],
  ] as const) {
    const seen = await phone.app.texts(peer.orvelId);
    expect(seen.filter((text) => text.startsWith("scheduled"))).toEqual(texts);
  }
});

test("a closed app is woken for what is due, however much that is", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  const texts = Array.from({ length: 60 }, (_, i) => `scheduled ${i}`);
  for (const text of texts) await anna.app.schedule(ben.orvelId, text, Date.now() + HOUR_MS);
  await anna.kill();
  await relays.jump(2 * HOUR_MS);
  await anna.start("scheduled messages");
  await hears(ben, anna, texts.at(-1) ?? "");
  expect(await ben.app.texts(anna.orvelId)).toEqual(texts);
});

test("texts that are scheduled behind the duress PIN look sent, and leave no trace", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  await anna.app.schedule(ben.orvelId, "real", Date.now() + HOUR_MS);
  await anna.app.setDuress(true);
  expect(await anna.app.scheduled.scheduled()).toEqual([]);
  const [contact] = await anna.app.contacts.contacts();
  const peerId = contact?.orvelId ?? "";
  const sendAt = Date.now() + 300;
  await anna.app.schedule(peerId, "decoy", sendAt);
  await until(async () => (await anna.app.scheduled.scheduled())[0]?.status === "sent");
  expect((await anna.app.messages.byChat())[peerId]?.at(-1)).toMatchObject({
    body: "decoy",
    createdAt: sendAt, // also where the app was closed by then
    deliveryStatus: "sent",
  });

  await anna.app.setDuress(false);
  await until(async () => (await anna.app.scheduled.scheduled()).length === 1);
  expect(await anna.app.db.loadAllScheduled()).toHaveLength(1);
  await relays.jump(HOUR_MS);
  await hears(ben, anna, "real");
});

test.each(["chat", "contact"])("nothing leaves for a %s that was deleted", async (what) => {
  const relays = await startRelays();
  const [anna, ben, cleo] = await startPhones(relays, "Anna", "Ben", "Cleo");
  for (const { orvelId } of [ben, cleo]) {
    await anna.app.contacts.addByOrvelId(orvelId);
    await anna.app.write(orvelId, "hello");
    await anna.app.schedule(orvelId, "later", Date.now() + HOUR_MS);
  }
  if (what === "chat") await anna.app.deleteChat(ben.orvelId);
  else {
    await anna.app.contacts.removeContact(ben.orvelId);
    await anna.app.contacts.addByOrvelId(ben.orvelId); // by mistake
  }
  await relays.jump(HOUR_MS);
  await hears(cleo, anna, "later");
  await anna.app.write(ben.orvelId, "are you there?");
  await hears(ben, anna, "are you there?");
  expect(await ben.app.texts(anna.orvelId)).toEqual(["hello", "are you there?"]);
});

test("a text leaves from the profile that it was written in", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  await anna.app.schedule(ben.orvelId, "private", Date.now() + HOUR_MS);
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  await anna.app.profiles.switchProfile(work.slotId);
  expect(await anna.app.scheduled.scheduled()).toEqual([]);
  await relays.jump(HOUR_MS);
  await anna.isOnline();
  await anna.app.scheduled.processDue();
  expect(await ben.app.texts(anna.orvelId)).toEqual([]);

  await anna.app.profiles.switchProfile("self");
  await hears(ben, anna, "private");
});

test("a post with all that it can have arrives in its order, and again a week later", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  await ben.scan(anna);
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId]);
  await until(() => ben.app.db.getGroup(groupId));
  const dueAt = Date.now() + HOUR_MS;
  await anna.app.schedulePost(groupId, "news", dueAt);
  await anna.kill(); // it waits on the phone alone

  const posts = async () =>
    (await ben.app.db.loadMessagesByChat(groupId))
      .slice(1) // the group's first message
      .map(({ type, body }) => [type, body]);
  const post = [
    ["image", "Anna: [post:gp]news\n\nhttps://a.example"],
    ["file", "Anna: plan.txt"],
    ["poll", "Anna: [poll:Well?|yes|no]"],
  ];
  await relays.jump(2 * HOUR_MS);
  await anna.start();
  await until(async () => (await posts()).length >= 3);
  expect(await posts()).toEqual(post);
  const own = (await anna.app.db.loadMessagesByChat(groupId)).slice(1);
  expect(own.map(({ type, body }) => [type, `Anna: ${body}`])).toEqual(post);
  await anna.kill();
  await relays.jump(7 * 24 * HOUR_MS);
  await anna.start();
  await until(async () => (await posts()).length >= 6);
  expect(await posts()).toEqual([...post, ...post]);

  await anna.app.setDuress(true);
  const decoyGroup = await anna.app.makeGroup("Decoy", [ben.orvelId]);
  await anna.app.schedulePost(decoyGroup, "decoy", Date.now() + 300);
  await until(async () => (await anna.app.messages.byChat())[decoyGroup]?.length === 4);
  await anna.app.setDuress(false);
  expect(await anna.app.db.loadAllScheduled()).toHaveLength(1);
  expect(await ben.app.groups.groups()).toHaveLength(1);
});
