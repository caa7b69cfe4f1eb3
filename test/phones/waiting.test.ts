import { randomBytes } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { DAY_MS, HOUR_MS } from "@/utils/durations";
import { startDesktop } from "./desktop";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

/** Connections outlast it. */
const MOMENT_MS = 50_000;

const newest = async (phone: Phone, peer: Phone) =>
  (await phone.app.db.loadMessagesByChat(peer.orvelId)).at(-1);

test("a text with a timer waits as long as it has to, and is there for its whole time", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  const { setChatEphemeralTimer } = anna.app.messages;
  await setChatEphemeralTimer(ben.orvelId, 30);
  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  await anna.app.write(ben.orvelId, "don't come");
  await setChatEphemeralTimer(ben.orvelId, 0);

  await relays.jump(HOUR_MS);
  await pause(1_500); // what has expired goes each second
  expect(await newest(anna, ben)).toMatchObject({ body: "don't come", deliveryStatus: "pending" });
  await anna.restart();
  const leavesAt = Date.now() + relays.aheadMs;
  await anna.restore();
  const { expiresAt } = await until(() => newest(ben, anna));
  expect(Number(expiresAt) - leavesAt).toBeGreaterThan(20_000);
  const own = await until(async () => (await newest(anna, ben))?.expiresAt);
  expect(Math.abs(own - Number(expiresAt))).toBeLessThan(2_000); // each reckons with a clock of its own
  await relays.jump(30_000);
  await until(async () => !(await newest(anna, ben)) && !(await newest(ben, anna)));
});

test("a text that was taken without an answer isn't there once more after its time", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  await anna.scan(ben);
  await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 30);
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0); // she has introduced herself
  relays.selfHosted.spoil("envelope:mb", { lost: true, times: 100 });
  void anna.app.write(ben.orvelId, "once").catch(() => {});
  await until(() => newest(ben, anna));
  await anna.kill();
  await relays.jump(HOUR_MS);
  await until(async () => !(await newest(ben, anna)));

  relays.selfHosted.spoil("envelope:mb", {});
  await anna.start();
  expect(await newest(anna, ben)).toMatchObject({ body: "once", deliveryStatus: "pending" });
  await until(async () => (await newest(anna, ben))?.deliveryStatus === "sent");
  await anna.app.write(ben.orvelId, "twice");
  await until(() => newest(ben, anna));
  expect(await ben.app.texts(anna.orvelId)).toEqual(["twice"]);
});

test("texts to somebody whose own relay was away for minutes arrive in order", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  await anna.scan(ben);
  await anna.app.write(ben.orvelId, "hello");
  await until(() => newest(ben, anna));

  await relays.selfHosted.stop();
  const texts = ["0", "1", "2", "3", "4", "5"];
  for (const text of texts) {
    await anna.app.write(ben.orvelId, text).catch(() => {});
    for (const _ of texts) {
      await relays.jump(MOMENT_MS / 4);
      await pause(100);
    }
  }
  relays.selfHosted.spoil("envelope:mb", { answer: { ok: false, error: "busy" } });
  await relays.selfHosted.restart();
  await until(async () => {
    await relays.jump(MOMENT_MS / 10);
    return (await anna.app.db.countOutboxJobs()) === 0;
  });
  await until(async () => (await ben.app.texts(anna.orvelId)).length > texts.length);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["hello", ...texts]);
});

test("a text written just after the clock was set right finds the mailbox of the day", async () => {
  const relays = await startRelays();
  const wrongMs = 3 * DAY_MS;
  const anna = await startPhone({ relays, name: "Anna", clockAheadMs: -wrongMs });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  await anna.scan(ben);
  await anna.app.write(ben.orvelId, "hello");
  await until(() => newest(ben, anna));

  relays.official.spoil("GET /turn/credentials", { delayMs: 1_000 }); // it tells the time
  await anna.setClock(wrongMs);
  await anna.app.write(ben.orvelId, "in time");
  await until(async () => (await newest(ben, anna))?.body === "in time");
});

test("what had to wait shows on the linked desktop, too", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  const desktop = await startDesktop(relays.official, "At home");
  await anna.app.linkDesktop(desktop.pubKey);
  await until(() => desktop.orvelId === anna.orvelId && desktop.isConnected());

  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  await anna.app.write(ben.orvelId, "one");
  await anna.app.write(ben.orvelId, "two");
  await anna.restart();
  await anna.restore();
  await anna.isOnline();
  const uri = `${await anna.app.files.documentDirectory()}picture.jpg`;
  await anna.app.files.writeBytes(uri, randomBytes(1_000));
  await anna.app.sendFiles(ben.orvelId, [{ uri, type: "image/jpeg" }]);
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 3);
  await until(() => desktop.texts.length === 3);
  expect(desktop.texts.slice(0, 2)).toEqual(["one", "two"]);
});
