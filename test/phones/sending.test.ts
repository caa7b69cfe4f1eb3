import { randomBytes } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { DAY_MS } from "@/utils/durations";
import { startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

test("what was written offline arrives once and in order, though the phone dies on the way", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "first");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);

  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  const texts = Array.from({ length: 20 }, (_, i) => `offline ${i}`);
  for (const text of texts) await anna.app.write(ben.orvelId, text);
  await anna.restore();
  await until(async () => (await ben.app.texts(anna.orvelId)).length > 3);
  await anna.kill();
  await anna.start();
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  await until(async () => (await ben.app.texts(anna.orvelId)).length > texts.length);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["first", ...texts]);
  const sent = await anna.app.db.loadMessagesByChat(ben.orvelId);
  expect(sent.filter(({ deliveryStatus }) => deliveryStatus === "pending")).toEqual([]);
});

test("a picture whose upload the phone didn't survive has failed at the next start, offline too", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  relays.official.spoil("POST /blob/upload", { dropped: true });
  const uri = `${await anna.app.files.documentDirectory()}picture.jpg`;
  await anna.app.files.writeBytes(uri, randomBytes(1000));
  anna.app.sendFiles(ben.orvelId, [{ uri, type: "image/jpeg" }]).catch(() => {});
  const status = async () => (await anna.app.db.loadMessagesByChat(ben.orvelId))[0]?.deliveryStatus;
  await until(async () => (await status()) === "pending");
  await anna.kill();
  await anna.cut();
  await anna.start();
  await until(async () => (await status()) === "failed");
});

test("no text overtakes one that was refused", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await ben.stop();
  await anna.app.write(ben.orvelId, "one");
  relays.official.spoil("envelope", { answer: { ok: false, error: "busy" }, times: 100 });
  await expect(anna.app.write(ben.orvelId, "two")).rejects.toThrow("busy");
  relays.official.spoil("envelope", {});
  await anna.app.write(ben.orvelId, "three");
  await ben.start();
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 3);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["one", "two", "three"]);
});

test("what was taken back before it left never arrives", async () => {
  const relays = await startRelays();
  const [anna, ben, cleo] = await startPhones(relays, "Anna", "Ben", "Cleo");
  const { app } = anna;
  for (const peer of [ben, cleo]) {
    await app.contacts.addByOrvelId(peer.orvelId);
    await app.write(peer.orvelId, "hello");
    await until(async () => (await peer.app.texts(anna.orvelId)).length === 1);
  }
  await pause(300);
  relays.official.spoil("envelope", { lost: true });
  void app.write(ben.orvelId, "arrived").catch(() => {});
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 2);
  await anna.cut();
  await until(async () => !(await app.client.isConnected()));
  const arrived = (await app.db.loadMessagesByChat(ben.orvelId)).at(-1)?.id ?? "";

  const regretted = await app.write(ben.orvelId, "regretted");
  await app.write(ben.orvelId, "meant");
  for (const id of [arrived, regretted]) {
    await app.sendDeleteForEveryone(ben.orvelId, id);
  }
  await app.write(cleo.orvelId, "cleared");
  await app.messages.clearChat(cleo.orvelId);
  const blocked = await app.write(cleo.orvelId, "blocked");
  await app.contacts.setBlocked(cleo.orvelId, true);

  await anna.restore();
  await until(async () => (await app.db.countOutboxJobs()) === 0);
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("meant"));
  await until(async () => !(await ben.app.texts(anna.orvelId)).includes("arrived"));
  expect(await ben.app.texts(anna.orvelId)).toEqual(["hello", "", "meant"]);
  expect(await cleo.app.texts(anna.orvelId)).toEqual(["hello"]);
  expect((await app.db.getMessage(blocked))?.deliveryStatus).toBe("failed");
});

test("a deletion for everyone reaches the peer, though the phone dies, or is cut off for days", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna", hasSlowStorage: true });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const one = await anna.app.write(ben.orvelId, "one");
  const two = await anna.app.write(ben.orvelId, "two");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 2);

  await anna.app.sendDeleteForEveryone(ben.orvelId, one);
  await anna.kill();
  await anna.start();
  await until(async () => !(await ben.app.texts(anna.orvelId)).includes("one"));

  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  await anna.app.sendDeleteForEveryone(ben.orvelId, two);
  await relays.jump(2 * DAY_MS);
  await anna.restore();
  await until(async () => !(await ben.app.texts(anna.orvelId)).includes("two"));
});

test("a text that has waited for a day has failed before a newer one overtakes it", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  relays.official.spoil("envelope", { answer: { ok: false, error: "busy" } });
  await expect(anna.app.write(ben.orvelId, "old")).rejects.toThrow("busy");
  const [job] = await anna.app.db.loadOutboxJobs();
  if (job) await anna.app.db.enqueueOutboxJob({ ...job, createdAt: Date.now() - 2 * DAY_MS });
  await anna.app.write(ben.orvelId, "new");
  const sent = await anna.app.db.loadMessagesByChat(ben.orvelId);
  expect(sent.map(({ deliveryStatus }) => deliveryStatus)).toEqual(["failed", "sent"]);
});
