import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Relay } from "../../relay/relay";
import { Ledger, shortened } from "./ledger";
import { Mallory } from "./mallory";
import { Owner, untilWoken } from "./owner";
import { startPhone } from "./phone";
import { randomFrom } from "./randomFrom";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/**
 * Three people write to each other while everything goes wrong that can. In the end every text must be
 * where it belongs; `ledger.ts` tells which may be missing.
 *
 * RANDOM_SEED=<seed> repeats a run, RANDOM_RUNS=<number> makes so many, RANDOM_STEPS=<number> makes
 * them longer. RANDOM_ONLY="new phone,timer" lets nothing else happen to those who write.
 */

const { RANDOM_SEED, RANDOM_RUNS = "1", RANDOM_STEPS = "25", RANDOM_ONLY } = process.env;
const firstSeed = Number(RANDOM_SEED ?? Math.floor(Math.random() * 1e9));
const seeds = Array.from({ length: Number(RANDOM_RUNS) }, (_, i) => firstSeed + i);

const SECOND_MS = 1_000;
const MINUTE_MS = 60 * SECOND_MS;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
/** Relays keep mail for a month, and phones repeat what is two months old at most. */
const MAX_DAYS = 55;
const LONG_ABSENCE_DAYS = 40;
/** Of real time. */
const LOGIN_MS = SECOND_MS;
const RELAY_LIE_MS = 70 * DAY_MS;
const MAX_CLOCK_HOURS = 8;
const SEND_EVENTS = ["envelope:mb", "envelope", "envelope:v2"] as const;
/** Of the phones' time, until each text is where it belongs. */
const MENDING_MS = 5 * MINUTE_MS;
const MENDING_STEP_MS = 15 * SECOND_MS;

type Three = readonly [Owner, Owner, Owner];

interface Scene {
  relays: Relays;
  /** Ben's relay. */
  home: Relay;
  people: Three;
  ledger: Ledger;
  /** Null without a group. */
  groupId: string | null;
  mallory: Mallory;
  random: () => number;
  story: string[];
}

function newText({ ledger, story }: Scene, from: Owner, to: Owner | null): string {
  const text = `${from.name} to ${to?.name ?? "all"}, ${ledger.size + 1}`;
  story.push(`  ${text}`);
  return text;
}

/** One thing after another happens to them. Gives the function that does the next. */
function createStorm(scene: Scene) {
  const { relays, home, people, ledger, groupId, mallory, random, story } = scene;
  const [, ben, carla] = people;
  let names = 0;
  let days = 0;

  const oneOf = <T>(list: Iterable<T>): T => {
    const all = [...list];
    return all[Math.floor(random() * all.length)] as T;
  };
  const nextText = (from: Owner, to: Owner | null) => newText(scene, from, to);

  /** As on a screen, where the next text may be written while the last one is on its way. */
  async function write(owner: Owner): Promise<void> {
    const friend = oneOf(owner.friends);
    const writing =
      groupId && random() < 0.3
        ? ledger.writeToGroup(owner.phone, othersThan(owner), groupId, nextText(owner, null))
        : ledger.write(owner.phone, friend.phone, nextText(owner, friend));
    if (random() < 0.5) await Promise.race([writing, pause(200)]);
  }

  const othersThan = (writer: Owner) =>
    people.filter((one) => one !== writer).map(({ phone }) => phone);

  /** Fails when its profile is left meanwhile. */
  async function openChat({ phone, friends }: Owner): Promise<void> {
    await phone.app.openChat(oneOf(friends).phone.orvelId).catch(() => {});
  }

  async function rename(owner: Owner): Promise<void> {
    const { app } = owner.phone;
    owner.hasFormerName = false;
    await app.identity.updateProfile(`Name ${++names}`, await app.identity.avatarColor());
  }

  /** To the second profile, which knows nobody, or back. */
  async function switchProfile({ phone: { app } }: Owner): Promise<void> {
    const [first = "", second = ""] = await app.identity.slotsList();
    const isFirst = (await app.identity.activeSlotId()) === first;
    const switching = app.profiles.switchProfile(isFirst ? second : first);
    await Promise.race([switching.catch(() => {}), pause(random() * 300)]);
  }

  async function letDaysPass(count: number): Promise<void> {
    const passing = Math.min(count, MAX_DAYS - days);
    days += passing;
    if (passing > 0) await relays.jump(passing * DAY_MS);
  }

  /** Attempts to reach it fail meanwhile, and others write to those who are there. */
  async function loseRelay(relay: Relay): Promise<void> {
    await relay.stop();
    for (let i = 0; i < 6; i++) {
      await write(oneOf(people));
      await relays.jump(20 * SECOND_MS);
      await pause(100);
    }
    await relay.restart();
  }

  /** To its state of some minutes ago. What waits there for `absent` is lost. */
  async function putRelayBack(relay: Relay, absent: Owner): Promise<void> {
    const putBack = relay.remember();
    await absent.phone.cut();
    for (let i = 0; i < 6; i++) {
      await write(oneOf(people));
      await relays.jump(20 * SECOND_MS);
      await pause(random() * 200);
    }
    putBack();
    await absent.phone.restore();
  }

  /** It is asked at each login. */
  async function lieAboutTime(relay: Relay): Promise<void> {
    const now = Date.now() + relays.aheadMs + RELAY_LIE_MS;
    const answer = { error: "stale_signature", now };
    const request = "GET /turn/credentials";
    relay.spoil(request, { status: 401, answer, times: Number.POSITIVE_INFINITY });
    relay.dropConnections();
    await relays.jump(20 * SECOND_MS);
    await pause(LOGIN_MS);
    relay.spoil(request, {});
    for (const owner of people) await write(owner);
    relay.dropConnections(); // the next login tells the right time, without which nobody can be woken
  }

  async function beOffForLong(owner: Owner): Promise<void> {
    if (days + LONG_ABSENCE_DAYS > MAX_DAYS) return;
    const friend = oneOf(owner.friends);
    await friend.open();
    await owner.beOff(async () => {
      for (let i = 0; i < 2; i++) {
        await ledger.write(friend.phone, owner.phone, nextText(friend, owner));
      }
      await letDaysPass(LONG_ABSENCE_DAYS);
    });
  }

  async function passOn(writer: Owner): Promise<void> {
    const victim = oneOf(writer.friends);
    await writer.open();
    await victim.open();
    await mallory.choose(writer, victim, random() < 0.5);
    story.push(`  from ${writer.name} to ${victim.name}`);
  }

  /** The mailboxes of the writer's phone may answer later than the rest. */
  async function sleepUntilWoken(owner: Owner): Promise<void> {
    const friend = oneOf(owner.friends);
    const mustWake = await owner.close(friend);
    if (random() < 0.5) {
      relays.official.spoil("mailbox:auth:response", { delayMs: 700 });
      relays.official.dropConnections();
    }
    await letDaysPass(Math.floor(random() * 7));
    const text = nextText(friend, owner);
    const writing = ledger.write(friend.phone, owner.phone, text);
    const asleep = await untilWoken(relays, [owner]);
    if (mustWake && asleep.length > 0 && !ledger.isLostByRelay(text)) {
      await until(() => owner.phone.isOn).catch(() => {
        throw new Error(`has woken nobody: ${text}`);
      });
    }
    await owner.open();
    await writing;
  }

  return async (): Promise<void> => {
    const owner = oneOf(people);
    const { phone } = owner;
    const relay = random() < 0.5 ? relays.official : home;
    const event = oneOf(SEND_EVENTS);
    const happenings: [weight: number, name: string, run: () => unknown][] = [
      [RANDOM_ONLY ? 8 : 30, "write", () => write(owner)],
      [4, "open a chat", () => openChat(owner)],
      [2, "rename", () => rename(owner)],
      [3, `refuse ${event}`, () => relay.spoil(event, { answer: { ok: false, error: "busy" } })],
      [3, `drop ${event}`, () => relay.spoil(event, { dropped: true })],
      [3, `lose the answer to ${event}`, () => relay.spoil(event, { lost: true })],
      [3, `hold back ${event}`, () => relay.spoil(event, { delayMs: 300 })],
      [2, `forget ${event}`, () => relay.spoil(event, { answer: { ok: true } })],
      [1, "a relay is put back", () => putRelayBack(relay, owner)],
      [1, "a relay lies", () => lieAboutTime(relay)],
      [3, "deliver twice", () => relay.deliverTwice()],
      [3, "lose all connections", () => relay.dropConnections()],
      [4, "switch the profile", () => switchProfile(owner)],
      [3, "restart", () => phone.restart()],
      [3, "kill", () => phone.kill().then(() => phone.start())],
      [3, "cut", () => phone.cut()],
      [5, "come back", () => owner.open()],
      [3, "background", () => phone.background()],
      [3, "foreground", () => phone.foreground()],
      [5, "20 s pass", () => relays.jump(20 * SECOND_MS)],
      [3, "10 min pass", () => relays.jump(10 * MINUTE_MS)],
      [2, "a day passes", () => letDaysPass(1)],
      [1, "a week passes", () => letDaysPass(7)],
      [1, "off for 40 days", () => beOffForLong(owner)],
      [
        2,
        "set the clock",
        () => owner.putClockBack(Math.floor(random() * MAX_CLOCK_HOURS) * HOUR_MS),
      ],
      [1, "pass on", () => passOn(owner)],
      [2, "a timer", () => owner.changeTimer(oneOf(owner.friends))],
      [2, "a relay is away", () => loseRelay(relay)],
      [2, "sleep until woken", () => sleepUntilWoken(owner)],
      [2, "write to a closed profile", () => ben.writeToClosedProfile().catch(() => {})],
      [1, "back up", () => owner.backUp()],
      [2, "a new phone", () => owner.replacePhone()],
      [1, "copy the storage", () => owner.copyStorage()],
      [2, "an older storage", () => owner.putStorageBack()],
      [1, "Ben and Carla meet", () => ben.meet(carla)],
    ];
    const possible = happenings.filter(([, name]) => isChosen(name));
    const one = possible.flatMap(([weight, ...rest]) => Array<typeof rest>(weight).fill(rest));
    const [name, run] = oneOf(one);
    story.push(`${owner.name}: ${name}`);
    await run();
    if (random() < 0.5) await pause(random() * 100);
  };
}

const isChosen = (name: string): boolean =>
  !RANDOM_ONLY || name === "write" || RANDOM_ONLY.split(",").some((part) => name.includes(part));

/** Each knows the present names of the others, once they have met. */
async function wrongNames(people: Three): Promise<string[]> {
  const wrong: string[] = [];
  for (const { phone, friends, hasFormerName } of people) {
    if (hasFormerName) continue;
    const name = await phone.app.identity.displayName();
    for (const { phone: other } of friends) {
      const known = (await other.app.contacts.get(phone.orvelId))?.profileName;
      if (known !== name) wrong.push(`${name} is known as ${known}`);
    }
  }
  return wrong;
}

/** Nothing names the last text in a chat. */
async function writeOnceMore(scene: Scene): Promise<void> {
  const { people, ledger, groupId } = scene;
  for (const owner of people) {
    const { phone, friends } = owner;
    for (const friend of friends) {
      await ledger.write(phone, friend.phone, newText(scene, owner, friend));
    }
    const others = people.map((one) => one.phone).filter((one) => one !== phone);
    if (groupId) await ledger.writeToGroup(phone, others, groupId, newText(scene, owner, null));
  }
}

/** The network works again, time passes, and all send again what has failed. */
async function calmDown(scene: Scene): Promise<void> {
  const { relays, people, ledger } = scene;
  for (const relay of relays.all) {
    for (const event of SEND_EVENTS) relay.spoil(event, { delayMs: 0 });
  }
  for (const owner of people) await owner.open();
  await relays.jump(11 * MINUTE_MS);
  for (const owner of people) {
    await owner.phone.restart();
    await owner.open();
  }
  for (const { phone } of people) await ledger.retryFailed(phone);
  await writeOnceMore(scene);
  const faults = async () => [...(await ledger.faults()), ...(await wrongNames(people))];
  let waitMs = 100; // of real time
  for (let passedMs = 0; passedMs <= MENDING_MS; passedMs += MENDING_STEP_MS) {
    const end = Date.now() + waitMs;
    while (Date.now() < end) {
      if ((await faults()).length === 0) return;
      await pause(20);
    }
    for (const { phone } of people) await ledger.retryFailed(phone);
    await relays.jump(MENDING_STEP_MS);
    waitMs *= 1.25;
  }
  expect(shortened(await faults())).toEqual([]);
}

async function setScene(seed: number): Promise<Scene> {
  const relays = await startRelays({ takesIdsOnce: seed % 4 === 3 });
  const home = seed % 3 === 0 ? relays.selfHosted : relays.official;
  const ledger = new Ledger(relays);
  const start = async (name: string, own = relays.official) => {
    const home = own === relays.official ? undefined : own;
    const phone = await startPhone({ relays, name, home, hasSlowStorage: true });
    const owner = new Owner(name, phone, relays, ledger, own);
    await owner.setUp();
    return owner;
  };
  const people: Three = await Promise.all([start("Anna"), start("Ben", home), start("Carla")]);
  const [anna, ben, carla] = people;
  anna.meet(ben);
  anna.meet(carla);
  if (home !== relays.official) ben.meet(carla); // a group doesn't reach them otherwise
  for (const owner of people) await owner.open();
  let groupId: string | null = null;
  if (seed % 2 === 0) {
    const others = [ben.phone, carla.phone];
    const id = await anna.phone.app.makeGroup(
      "Friends",
      others.map(({ orvelId }) => orvelId),
    );
    for (const { app } of others) await until(() => app.db.getGroup(id));
    groupId = id;
  }
  if (seed % 2 === 1) await ben.leaveProfile(anna);
  await Promise.all(people.map((owner) => owner.backUp().then(() => owner.copyStorage())));
  const mallory = new Mallory(relays);
  return { relays, home, people, ledger, groupId, mallory, random: randomFrom(seed), story: [] };
}

test.each(seeds)(
  "whatever happens, every text is there in the end (seed %i)",
  async (seed) => {
    const scene = await setScene(seed);
    const { people, story } = scene;
    const next = createStorm(scene);
    try {
      for (let i = 0; i < Number(RANDOM_STEPS); i++) await next();
      await calmDown(scene);
      expect(await people[1].faultsOfClosedProfile()).toEqual([]);
      for (const { phone } of people) {
        const [, second = ""] = await phone.app.identity.slotsList();
        await phone.app.profiles.switchProfile(second);
        expect(await phone.app.db.loadChatPreviews()).toEqual({});
      }
    } catch (error) {
      console.log(`RANDOM_SEED=${seed} RANDOM_STEPS=${RANDOM_STEPS}\n${story.join("\n")}`);
      throw error;
    }
  },
  300_000,
);
