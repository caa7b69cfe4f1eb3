import { expect, test } from "vitest";
import type { Relay } from "../../relay/relay";
import { type Phone, startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { type Relays, startRelays } from "./relays";

/**
 * Two phones that write to each other while everything goes wrong that can. RANDOM_SEED=<seed>
 * repeats a run, RANDOM_RUNS=<number> makes so many, RANDOM_STEPS=<number> makes them longer.
 */

const { RANDOM_SEED, RANDOM_RUNS = "1", RANDOM_STEPS = "40" } = process.env;
const firstSeed = Number(RANDOM_SEED ?? Math.floor(Math.random() * 1e9));
const seeds = Array.from({ length: Number(RANDOM_RUNS) }, (_, i) => firstSeed + i);

const SECOND_MS = 1_000;
const MINUTE_MS = 60 * SECOND_MS;
const DAY_MS = 24 * 60 * MINUTE_MS;
const FIRST_PROFILE = "self";
/** Relays forget mail after a month. */
const MAX_DAYS = 20;
const SEND_EVENTS = ["envelope:mb", "envelope", "envelope:v2"] as const;
/** Of real time, without any change for the better. */
const MAX_WAIT_MS = 10_000;

type Pair = readonly [Phone, Phone];

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** One thing after another happens to the phones; `home` is Ben's relay. Gives the function that does the next. */
function createStorm(
  relays: Relays,
  home: Relay,
  [anna, ben]: Pair,
  random: () => number,
  story: string[],
) {
  let texts = 0;
  let names = 0;
  let days = 0;

  /** As on a screen, where the next text may be written while the last one is on its way. */
  async function write(phone: Phone): Promise<void> {
    const peer = phone === anna ? ben : anna;
    const sending = phone.app.write(peer.orvelId, `text ${++texts}`).catch(() => {});
    if (random() < 0.5) await Promise.race([sending, pause(200)]);
  }

  /** Fails when its profile is left meanwhile. */
  async function openChat(phone: Phone): Promise<void> {
    await phone.app.openChat(phone === anna ? ben.orvelId : anna.orvelId).catch(() => {});
  }

  async function rename({ app }: Phone): Promise<void> {
    await app.identity.updateProfile(`Name ${++names}`, await app.identity.avatarColor());
  }

  /** To the second profile, which knows nobody, or back. */
  async function switchProfile({ app }: Phone): Promise<void> {
    const isFirst = (await app.identity.activeSlotId()) === FIRST_PROFILE;
    const switching = app.profiles.switchProfile(isFirst ? await secondOf(app) : FIRST_PROFILE);
    await Promise.race([switching.catch(() => {}), pause(random() * 300)]);
  }

  async function letDayPass(): Promise<void> {
    if (days++ < MAX_DAYS) await relays.jump(DAY_MS);
  }

  return async (): Promise<void> => {
    const phone = random() < 0.5 ? anna : ben;
    const relay = random() < 0.5 ? relays.official : home;
    const event = SEND_EVENTS[Math.floor(random() * SEND_EVENTS.length)] ?? "envelope";
    const happenings: [weight: number, name: string, run: () => unknown][] = [
      [30, "write", () => write(phone)],
      [4, "open the chat", () => openChat(phone)],
      [2, "rename", () => rename(phone)],
      [4, `refuse ${event}`, () => relay.spoil(event, { answer: { ok: false, error: "busy" } })],
      [4, `drop ${event}`, () => relay.spoil(event, { dropped: true })],
      [4, `lose the answer to ${event}`, () => relay.spoil(event, { lost: true })],
      [4, `hold back ${event}`, () => relay.spoil(event, { delayMs: 300 })],
      [4, "deliver twice", () => relay.deliverTwice()],
      [3, "lose all connections", () => relay.dropConnections()],
      [4, "switch the profile", () => switchProfile(phone)],
      [3, "restart", () => phone.restart()],
      [3, "kill", () => phone.kill().then(() => phone.start())],
      [3, "cut", () => phone.cut()],
      [5, "restore", () => phone.restore()],
      [3, "background", () => phone.background()],
      [3, "foreground", () => phone.foreground()],
      [5, "20 s pass", () => relays.jump(20 * SECOND_MS)],
      [3, "10 min pass", () => relays.jump(10 * MINUTE_MS)],
      [2, "a day passes", letDayPass],
    ];
    const one = happenings.flatMap(([weight, ...rest]) => Array(weight).fill(rest));
    const [name, run] = one[Math.floor(random() * one.length)];
    story.push(`${phone === anna ? "Anna" : "Ben"}: ${name}`);
    await run();
    if (random() < 0.5) await pause(random() * 100);
  };
}

async function secondOf(app: Phone["app"]): Promise<string> {
  const [, second = ""] = await app.identity.slotsList();
  return second;
}

async function historyOf(phone: Phone, peer: Phone) {
  const messages = await phone.app.db.loadMessagesByChat(peer.orvelId);
  const isUnsent = (status = "") => ["pending", "failed"].includes(status);
  return {
    texts: Object.fromEntries(messages.map(({ id, body }) => [id, body])),
    unsent: messages.filter((one) => isUnsent(one.deliveryStatus)).map(({ body }) => body),
    name: await phone.app.identity.displayName(),
    peerName: (await phone.app.contacts.get(peer.orvelId))?.profileName,
  };
}

/** And that each knows the other's present name, once they have met. */
async function expectSameHistory([anna, ben]: Pair): Promise<void> {
  const [annas, bens] = await Promise.all([historyOf(anna, ben), historyOf(ben, anna)]);
  expect({ annas: annas.unsent, bens: bens.unsent }).toEqual({ annas: [], bens: [] });
  expect(annas.texts).toEqual(bens.texts);
  if (Object.keys(annas.texts).length === 0) return;
  expect([annas.peerName, bens.peerName]).toEqual([bens.name, annas.name]);
}

/** The network works again, time passes, and both users send again what has failed. */
async function calmDown(relays: Relays, phones: Pair): Promise<void> {
  const [anna, ben] = phones;
  for (const relay of [relays.official, relays.selfHosted]) {
    for (const event of SEND_EVENTS) relay.spoil(event, { delayMs: 0 });
  }
  await Promise.all(phones.map((phone) => phone.restore()));
  await relays.jump(11 * MINUTE_MS);
  await Promise.all(phones.map((phone) => phone.restart()));
  for (const { app } of phones) await app.profiles.switchProfile(FIRST_PROFILE);
  for (let waitMs = 100; waitMs < MAX_WAIT_MS; waitMs *= 1.3) {
    const end = Date.now() + waitMs;
    while (Date.now() < end) {
      const isSame = await expectSameHistory(phones).then(
        () => true,
        () => false,
      );
      if (isSame) return;
      await pause(20);
    }
    await Promise.all([anna.app.retryFailed(ben.orvelId), ben.app.retryFailed(anna.orvelId)]);
    await relays.jump(40 * SECOND_MS);
  }
  await expectSameHistory(phones);
}

test.each(seeds)(
  "whatever happens, both phones end with one history (seed %i)",
  async (seed) => {
    const relays = await startRelays();
    const home = seed % 3 === 0 ? relays.selfHosted : relays.official;
    const phones = await Promise.all([
      startPhone({ relays, name: "Anna", hasSlowStorage: true }),
      startPhone({ relays, name: "Ben", home, hasSlowStorage: true }),
    ]);
    const [anna, ben] = phones;
    await anna.scan(ben);
    if (seed % 2) await ben.scan(anna);
    for (const { app } of phones) {
      await app.preferences.set("readReceipts", true);
      await app.profiles.createProfile("Work", "#3b82f6");
    }
    const story: string[] = [];
    const next = createStorm(relays, home, phones, randomFrom(seed), story);
    try {
      for (let i = 0; i < Number(RANDOM_STEPS); i++) await next();
      await calmDown(relays, phones);
      for (const { app } of phones) {
        await app.profiles.switchProfile(await secondOf(app));
        expect(await app.db.loadChatPreviews()).toEqual({});
      }
    } catch (error) {
      console.log(`RANDOM_SEED=${seed} RANDOM_STEPS=${RANDOM_STEPS}\n${story.join("\n")}`);
      throw error;
    }
  },
  300_000,
);
