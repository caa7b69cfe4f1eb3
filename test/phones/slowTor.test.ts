import { setTimeout as pause } from "node:timers/promises";
import { beforeAll, expect, test } from "vitest";
import { CAP_SEALED_CALLS } from "@/utils/caps";
import { type Phone, startPhone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/** What the user does as soon as the app is open, while Tor is still on its way. */

const TOR_MS = 40_000;
const MOMENT_MS = 2_000;

interface World {
  relays: Relays;
  anna: Phone;
  ben: Phone;
  /** Anna doesn't know her yet. */
  carla: Phone;
  groupId: string;
  /** Anna's own. */
  channelId: string;
  /** To another one. */
  invite: string;
}
let world: World;

/** Time passes twenty times as fast until the work has ended. */
async function passWhile<T>(relays: Relays, work: Promise<T>): Promise<T> {
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  work.then(end, end);
  while (!isOver) {
    await relays.jump(MOMENT_MS);
    await pause(MOMENT_MS / 20);
  }
  return work;
}

const PHOTO = Uint8Array.of(0xff, 0xd8, 0xff, 1, 2, 3);

async function sendPhoto({ app }: Phone, orvelId: string): Promise<void> {
  const uri = `${await app.files.cacheDirectory()}photo.jpg`;
  await app.files.writeBytes(uri, PHOTO);
  await app.sendFiles(orvelId, [{ uri, type: "image/jpeg" }]);
}

beforeAll(async () => {
  const relays = await startRelays();
  const [anna, ben, carla] = await startPhones(relays, "Anna", "Ben", "Carla");
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId]);
  await until(() => ben.app.db.getGroup(groupId));
  const news = { name: "News", description: "", channelType: "open" } as const;
  const made = await ben.app.channels.createChannel(news);
  const own = await anna.app.channels.createChannel(news);
  if (!made.ok || !own.ok) throw new Error("no channel");
  relays.official.spoil("GET /blob/download/:id", { status: 500, times: 1_000 });
  await sendPhoto(ben, anna.orvelId);
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 1);
  await anna.stop();
  relays.official.spoil("GET /blob/download/:id", {});
  const { channelId } = own;
  world = { relays, anna, ben, carla, groupId, channelId, invite: made.invite };
});

/** Anna's, or a new one. */
async function openApp(folder: string | undefined, hasNetwork: boolean): Promise<Phone> {
  const phone = await startPhone({ relays: world.relays, folder, isIdle: true });
  if (!hasNetwork) await phone.cut();
  await phone.app.setTorTroubles({ bootstrapMs: TOR_MS, stuckAt: hasNetwork ? 100 : 10 });
  await phone.app.boot();
  await until(() => phone.app.identity.hydrated());
  return phone;
}

interface Deed {
  isNew?: boolean;
  /** Gives what the user is told when it fails, or fails with it. */
  run(phone: Phone): Promise<unknown>;
  /** Right after it. */
  succeeds(outcome: unknown, phone: Phone): unknown;
}

const says =
  (expected: unknown): Deed["succeeds"] =>
  (outcome) =>
    expect(outcome).toEqual(expected);

const DEEDS: Record<string, Deed> = {
  "joins a channel": {
    run: async ({ app }) => (await app.joinChannel(world.invite)).ok || Promise.reject("refused"),
    succeeds: says(true),
  },
  "opens a channel": {
    run: async ({ app }) => {
      await app.loadFeed(world.channelId);
      return app.channels.troubles();
    },
    succeeds: says({}),
  },
  "posts to a channel": {
    run: ({ app }) => app.postToChannel(world.channelId, "Hello"),
    succeeds: says({ ok: true }),
  },
  "adds a contact by Orvel ID": {
    run: async ({ app }) => (await app.addById(world.carla.orvelId, "Carla")).nickname,
    succeeds: says("Carla"),
  },
  "sends a photo": {
    run: (phone) => sendPhoto(phone, world.ben.orvelId),
    succeeds: () => until(async () => (await world.ben.app.texts(world.anna.orvelId)).length === 2),
  },
  "opens a picture that wasn't here yet": {
    run: async ({ app }) => {
      const [photo] = await app.openMedia(world.ben.orvelId);
      return photo ? [...photo] : Promise.reject("unavailable");
    },
    succeeds: says([...PHOTO]),
  },
  "searches for a GIF": {
    run: async ({ app }) => (await app.searchGifs("sun")).length,
    succeeds: says(1),
  },
  "makes an identity": {
    isNew: true,
    run: async (phone) => {
      await phone.generate("Dora");
      const status = () => phone.app.identity.publishStatus();
      await until(async () => ["published", "failed"].includes(await status()));
      return (await status()) === "published" || Promise.reject("not registered");
    },
    succeeds: says(true),
  },
  "restores an identity by words with a slip": {
    isNew: true,
    run: async ({ app }) => {
      const phrase = await world.carla.app.recoveryPhrase();
      const slip = phrase.replace(/ \w+ /, (word) => (word === " wolf " ? " zigzag " : " wolf "));
      return (await app.restoreFromPhrase(slip)) === "" || Promise.reject("not looked up");
    },
    succeeds: says(true),
  },
  "calls somebody": {
    run: ({ app }) => app.startCall(world.ben.orvelId, "audio"),
    succeeds: async (_, { app }) => {
      await until(async () => (await world.ben.app.call.status()) === "incoming-ringing");
      await app.endCall();
      await until(async () => (await world.ben.app.call.status()) === "idle");
    },
  },
  "begins a group's call": {
    run: async ({ app }) => {
      await app.startGroupCall(world.groupId);
      return (await app.groupCall.status()) === "in-call" || Promise.reject("no connection");
    },
    succeeds: async (_, { app }) => {
      await until(async () => world.groupId in (await world.ben.app.activeCalls.calls()));
      await app.hangupGroupCall();
      await until(async () => !(world.groupId in (await world.ben.app.activeCalls.calls())));
    },
  },
};

test.each(Object.entries(DEEDS))("who %s without a network is told", async (_, { isNew, run }) => {
  const { relays, anna } = world;
  const phone = await openApp(isNew ? undefined : anna.folder, false);
  await expect(passWhile(relays, run(phone))).rejects.toBeDefined();
});

test.each(Object.entries(DEEDS))("who %s waits for Tor", async (_, { isNew, run, succeeds }) => {
  const { relays, anna } = world;
  const phone = await openApp(isNew ? undefined : anna.folder, true);
  const outcome = await passWhile(relays, run(phone));
  await succeeds(outcome, phone);
  await phone.stop();
});

test("who hangs up while Tor starts has called nobody", async () => {
  const { relays, anna, ben, groupId } = world;
  const phone = await openApp(anna.folder, true);
  const linesOf = async ({ app }: Phone, { orvelId }: Phone) =>
    (await app.texts(orvelId)).filter((text) => text.startsWith("[call:")).length;
  const before = [await linesOf(phone, ben), await linesOf(ben, anna)];
  const call = phone.app.startCall(ben.orvelId, "audio");
  await until(async () => (await phone.app.call.status()) === "outgoing-ringing");
  await phone.app.endCall();
  await passWhile(relays, call);
  const groupCall = phone.app.startGroupCall(groupId);
  await phone.app.hangupGroupCall();
  await groupCall;
  await phone.isOnline();
  await phone.app.write(ben.orvelId, "sorry");
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("sorry"));
  expect([await linesOf(phone, ben), await linesOf(ben, anna)]).toEqual(before);
  expect(await ben.app.activeCalls.calls()).toEqual({});
});

test("who changes profiles while Tor starts asks for no channel in the other one's name", async () => {
  const { relays, anna, channelId } = world;
  const phone = await openApp(anna.folder, true);
  const asked = relays.official.log.length;
  const loading = phone.app.loadFeed(channelId);
  const outcome = expect(loading).rejects.toThrow("profile has changed");
  await until(async () => (await phone.app.channels.loading()).length === 1);
  await phone.app.identity.switchSlot(await phone.app.identity.createSlot());
  await passWhile(relays, outcome);
  expect(relays.official.log.slice(asked).filter(({ name }) => /channel:/.test(name))).toEqual([]);
  await phone.app.identity.switchSlot("self");
  await phone.isOnline();
  await phone.app.loadFeed(channelId);
  await phone.stop();
});

test.each<[string, readonly string[], (phone: Phone) => Promise<unknown>]>([
  ["somebody", [], ({ app }) => app.startCall(world.carla.orvelId, "audio")],
  ["a group", [CAP_SEALED_CALLS], ({ app }) => app.startGroupCall(world.groupId)],
])(
  "who calls %s without a network, and puts the phone away, can soon be called",
  async (...the) => {
    const [, lacks, call] = the;
    const { relays, anna, ben, carla } = world;
    const phone = await startPhone({ relays, folder: anna.folder, lacks });
    await until(async () => {
      const { caps } = (await ben.app.contacts.get(anna.orvelId)) ?? {};
      return caps?.includes(CAP_SEALED_CALLS) === (lacks.length === 0);
    });
    await phone.scan(carla);
    await phone.cut();
    await until(async () => !(await phone.app.client.isConnected()));
    const calling = call(phone).catch(() => {});
    await phone.background();
    await phone.restore();
    await phone.isOnline();
    await pause(1_000); // so that mostly nothing but Ben's call wakes the app
    await phone.jump(31_000);
    await ben.app.startCall(anna.orvelId, "audio");
    await until(async () => (await phone.app.call.status()) === "incoming-ringing");
    await calling;
    await ben.app.endCall();
    await phone.stop();
  },
);

test("without a network nobody waits for the loads of a channel one after another", async () => {
  const { relays, anna, channelId } = world;
  const phone = await openApp(anna.folder, false);
  const ends: string[] = [];
  const note = (end: string) => () => void ends.push(end);
  const loads = [1, 2, 3, 4, 5, 6].map(() => phone.app.loadFeed(channelId).catch(note("load")));
  const post = phone.app.postToChannel(channelId, "Hello").catch(note("post"));
  await passWhile(relays, Promise.race(loads));
  await relays.jump(MOMENT_MS);
  await until(() => ends.length === 7);
  await Promise.all([...loads, post]);
  await phone.stop();
});
