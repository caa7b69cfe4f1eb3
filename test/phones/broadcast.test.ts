import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

test("a broadcast reaches each contact once, whatever its first attempt meets", async () => {
  const relays = await startRelays();
  const [anna, ben, cleo, dora] = await startPhones(relays, "Anna", "Ben", "Cleo", "Dora");
  const others = [ben, cleo, dora];
  for (const { orvelId } of others) await anna.app.contacts.addByOrvelId(orvelId);
  const members = others.map(({ orvelId }) => orvelId);
  await anna.app.contacts.removeContact(dora.orvelId);

  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  expect(await anna.app.broadcast(members, "without network")).toBe(2);
  await anna.restore();
  const arrived = (text: string) =>
    until(async () => {
      const chats = await Promise.all([ben, cleo].map(({ app }) => app.texts(anna.orvelId)));
      return chats.every((texts) => texts.includes(text));
    });
  await arrived("without network");

  relays.official.spoil("envelope", { answer: { ok: false, error: "busy" }, times: 2 });
  expect(await anna.app.broadcast(members, "refused at first")).toBe(2);
  await arrived("refused at first");

  await anna.app.contacts.setBlocked(cleo.orvelId, true);
  expect(await anna.app.broadcast(members, "for friends")).toBe(1);
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("for friends"));
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  const both = ["without network", "refused at first"];
  expect(await ben.app.texts(anna.orvelId)).toEqual([...both, "for friends"]);
  expect(await cleo.app.texts(anna.orvelId)).toEqual(both);
  expect(await dora.app.texts(anna.orvelId)).toEqual([]);
});

test("with a timer the messages go on both phones when their time has come", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "stays");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  await ben.app.contacts.acceptContact(anna.orvelId);
  for (const [phone, peer] of [
    [anna, ben],
    [ben, anna],
  ] as const) {
    await phone.app.messages.setChatEphemeralTimer(peer.orvelId, 300);
    await phone.app.write(peer.orvelId, "goes");
  }
  const rows = () =>
    Promise.all([anna.app.texts(ben.orvelId), ben.app.texts(anna.orvelId)]).then((all) =>
      all.map(({ length }) => length),
    );
  await until(async () => String(await rows()) === "3,3");
  await relays.jump(150_000);
  expect(await rows()).toEqual([3, 3]);
  await relays.jump(150_000);
  await until(async () => String(await rows()) === "1,1");
  expect(await ben.app.texts(anna.orvelId)).toEqual(["stays"]);
});

test("when the phone dies in the middle, everybody gets the text or nobody", async () => {
  const relays = await startRelays();
  const others = await startPhones(relays, "Ben", "Cleo", "Dora", "Emil");
  const anna = await startPhone({ relays, name: "Anna", hasSlowStorage: true });
  for (const phone of others) await anna.scan(phone);
  const members = others.map(({ orvelId }) => orvelId);
  const moments = [60, 100, 140, 200, 300];
  for (const moment of moments) {
    const sending = anna.app.broadcast(members, `after ${moment}`).catch(() => {});
    await pause(moment);
    await anna.kill();
    await sending;
    await anna.start();
    await anna.isOnline();
  }
  await anna.app.broadcast(members, "the last one");
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  const chats = await Promise.all(others.map(({ app }) => app.texts(anna.orvelId)));
  for (const texts of chats) expect(texts).toEqual(chats[0]);
  expect(new Set(chats[0]).size).toBe(chats[0]?.length);
});
