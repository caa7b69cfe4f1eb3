import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { passPatience, passUntil } from "./byName";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
/** Until a phone that looks for it each second has asked the relay. */
const NOTICING_MS = 2_500;

test.each([10 * MINUTE_MS, -10 * MINUTE_MS])(
  "a text with a short timer lives as long on a phone whose clock is %i ms off",
  async (clockAheadMs) => {
    const relays = await startRelays();
    const [anna, ben] = await Promise.all([
      startPhone({ relays, name: "Anna" }),
      startPhone({ relays, name: "Ben", clockAheadMs }),
    ]);
    await anna.scan(ben);
    await ben.scan(anna);
    await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 60);
    await anna.app.write(ben.orvelId, "gone in a minute");
    const [text] = await until(async () => {
      const texts = await ben.app.db.loadMessagesByChat(anna.orvelId);
      return texts.length > 0 && texts;
    });
    const lifetimeMs = Number(text?.expiresAt) - (Date.now() + clockAheadMs);
    expect(lifetimeMs).toBeGreaterThan(0);
    expect(lifetimeMs).toBeLessThanOrEqual(MINUTE_MS);
  },
);

test("somebody puts the clock days ahead and back, and texts go on as if nobody had", async () => {
  const relays = await startRelays();
  const [anna, ben] = await Promise.all([
    startPhone({ relays, name: "Anna" }),
    startPhone({ relays, name: "Ben" }),
  ]);
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.schedule(ben.orvelId, "in an hour", Date.now() + 60 * MINUTE_MS);
  for (const [phone, peer] of [
    [anna, ben],
    [ben, anna],
  ] as const) {
    await phone.app.messages.setChatEphemeralTimer(peer.orvelId, 600);
  }
  /** With the time that is left, on the phone of whoever gets it and of whoever wrote it. */
  const send = async (from: Phone, to: Phone, text: string) => {
    await from.app.write(to.orvelId, text).catch(() => {}); // it changes its mailbox meanwhile
    for (const [phone, peer] of [
      [to, from],
      [from, to],
    ] as const) {
      const { expiresAt } = await until(async () =>
        (await phone.app.db.loadMessagesByChat(peer.orvelId)).find(({ body }) => body === text),
      );
      const wrong = phone === anna ? wrongMs : 0;
      const leftMs = Number(expiresAt) - (Date.now() + wrong);
      expect(leftMs).toBeGreaterThan(9 * MINUTE_MS);
      expect(leftMs).toBeLessThan(11 * MINUTE_MS);
    }
  };
  let wrongMs = 0;
  for (const changeMs of [3 * DAY_MS, -3 * DAY_MS]) {
    await anna.setClock(changeMs);
    wrongMs += changeMs;
    await pause(NOTICING_MS);
    await send(anna, ben, `written ${wrongMs}`);
    await send(ben, anna, `answered ${wrongMs}`);
  }
  const texts = [`written ${3 * DAY_MS}`, `answered ${3 * DAY_MS}`, "written 0", "answered 0"];
  expect(await ben.app.texts(anna.orvelId)).toEqual(texts);
  expect(await anna.app.texts(ben.orvelId)).toEqual(texts);
  await relays.jump(10 * MINUTE_MS);
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 0);
});

test.each(["open", "closed"])(
  "texts go on in order when the clock is put back by an hour, with the app %s",
  async (app) => {
    const relays = await startRelays();
    const [anna, ben, carla] = await startPhones(relays, "Anna", "Ben", "Carla");
    for (const peer of [ben, carla]) await Promise.all([anna.scan(peer), peer.scan(anna)]);
    const arrives = (to: Phone, from: Phone, text: string) =>
      until(async () => (await to.app.texts(from.orvelId)).includes(text));
    const write = (to: Phone, text: string) => anna.app.write(to.orvelId, text).catch(() => {});
    await write(carla, "hi");
    await write(ben, "one");
    await arrives(ben, anna, "one");
    await ben.app.write(anna.orvelId, "two");
    await arrives(anna, ben, "two");

    await anna.cut();
    await write(ben, "three");
    if (app === "closed") await anna.stop();
    await anna.setClock(-HOUR_MS);
    if (app === "closed") await anna.start();
    await write(ben, "four");
    await ben.app.write(anna.orvelId, "five");
    await anna.restore();
    await anna.jump(20_000);
    await arrives(anna, ben, "five");
    await arrives(ben, anna, "four");
    expect(await anna.app.texts(ben.orvelId)).toEqual(["one", "two", "three", "four", "five"]);
    expect(await ben.app.texts(anna.orvelId)).toEqual(["one", "two", "five", "three", "four"]);

    await write(carla, "are you there?");
    const previews = await anna.app.db.loadChatPreviews();
    const shownAt = ({ orvelId }: Phone) => previews[orvelId]?.createdAt ?? 0;
    expect(shownAt(carla)).toBeGreaterThan(shownAt(ben));
  },
);

test.each(["with", "without"])(
  "a clock that is days ahead for four seconds takes no text with it, %s a network",
  async (network) => {
    const relays = await startRelays();
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    await anna.scan(ben);
    await ben.scan(anna);
    await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 600);
    await anna.app.write(ben.orvelId, "gone in ten minutes");
    await until(async () => (await ben.app.messages.loadChat(anna.orvelId)).length === 1);
    if (network === "without") await ben.cut();
    await ben.setClock(2 * DAY_MS);
    await pause(4_000);
    if (network === "with") await ben.restart(); // it knows of it by then
    await ben.setClock(-2 * DAY_MS);
    await pause(NOTICING_MS);
    expect(await ben.app.messages.loadChat(anna.orvelId)).toHaveLength(1);
    expect(await ben.app.texts(anna.orvelId)).toHaveLength(1);

    await ben.jump(10 * MINUTE_MS);
    await until(async () => (await ben.app.texts(anna.orvelId)).length === 0);
  },
);

test.each([2 * MINUTE_MS, -2 * MINUTE_MS])(
  "a text that comes after a start, and after later ones, stands in its place though the clock is %i ms off",
  async (clockAheadMs) => {
    const relays = await startRelays();
    const relay = relays.official;
    const [anna, ben] = await Promise.all([
      startPhone({ relays, name: "Anna" }),
      startPhone({ relays, name: "Ben", clockAheadMs }),
    ]);
    await anna.scan(ben);
    await ben.scan(anna);
    const arrives = (text: string) =>
      until(async () => (await ben.app.texts(anna.orvelId)).includes(text));
    await anna.app.write(ben.orvelId, "one");
    await arrives("one");

    // Ben gets only what is in his mailbox.
    await ben.cut();
    relay.spoil("auth:response", { dropped: true, times: Number.POSITIVE_INFINITY });
    await ben.restore();
    await ben.jump(20_000);
    await ben.hasMailbox();
    const busy = { answer: { ok: false, error: "busy" }, times: Number.POSITIVE_INFINITY };
    relay.spoil("envelope:mb", busy);
    void anna.app.write(ben.orvelId, "two").catch(() => {});
    await passPatience(relays); // it goes by name
    await passUntil(relays, async () => (await anna.app.db.countOutboxJobs()) === 0);
    relay.spoil("envelope:mb", { delayMs: 0 });
    await anna.app.write(ben.orvelId, "three");
    await arrives("three");

    relay.spoil("auth:response", { delayMs: 0 });
    relay.spoil("GET /turn/credentials", { delayMs: 1000 }); // it tells the time after the mail
    await ben.restart();
    await arrives("two");
    expect(await ben.app.texts(anna.orvelId)).toEqual(["one", "two", "three"]);
  },
);

test("a text with a short timer that has waited for the app is there, though the clock is fast", async () => {
  const relays = await startRelays();
  const [anna, ben] = await Promise.all([
    startPhone({ relays, name: "Anna" }),
    startPhone({ relays, name: "Ben", clockAheadMs: 10 * MINUTE_MS }),
  ]);
  await anna.scan(ben);
  await ben.scan(anna);
  await ben.app.write(anna.orvelId, "hello");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 1);
  await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 60);
  await ben.stop();
  await anna.app.write(ben.orvelId, "gone in a minute");
  relays.official.spoil("GET /turn/credentials", { delayMs: 1000 });
  await ben.start();
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("gone in a minute"));
});

test("what was read stays known when the app starts with a clock that is months ahead", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "one");
  const [text] = await until(async () => {
    const texts = await ben.app.db.loadMessagesByChat(anna.orvelId);
    return texts.length > 0 && texts;
  });
  const id = text?.id ?? "";
  await until(() => !relays.official.hasMail(id));
  await ben.stop();
  await ben.setClock(100 * DAY_MS);
  await ben.start();
  await ben.isOnline();
  await pause(NOTICING_MS);
  const { handled } = await ben.app.db.loadPeerStateForAll(anna.orvelId, [id]);
  expect([...handled]).toEqual([id]);
});
