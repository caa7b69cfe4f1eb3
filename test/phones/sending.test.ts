import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { startPhones } from "./phone";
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
  anna.app.sendMedia(ben.orvelId, [{ uri, type: "image/jpeg" }]).catch(() => {});
  const status = async () => (await anna.app.db.loadMessagesByChat(ben.orvelId))[0]?.deliveryStatus;
  await until(async () => (await status()) === "pending");
  await anna.kill();
  await anna.cut();
  await anna.start();
  await until(async () => (await status()) === "failed");
});
