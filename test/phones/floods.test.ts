import { randomBytes, randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { createClient } from "../../relay/testClient";
import { passUntil } from "./byName";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/**
 * What thousands of envelopes of one sender do to everybody else. How long anything takes is up to the
 * machine, so it counts how many of them are handled before a friend's text is there.
 */

const FRIENDS_TEXT = "are you there?";
const acknowledged = ({ official }: Relays, ids: readonly string[]): number => {
  const all = new Set(ids);
  const bodies = official.log.filter(({ name }) => name === "envelope:ack").map(({ body }) => body);
  return bodies.filter((body) => all.has((body as { id: string }).id)).length;
};

async function makeFriends(one: Phone, other: Phone): Promise<void> {
  await one.app.contacts.addByOrvelId(other.orvelId);
  await other.app.contacts.addByOrvelId(one.orvelId);
  await one.app.write(other.orvelId, "hello");
  await other.app.isNewest(one.orvelId, "hello");
  await other.app.write(one.orvelId, "hi");
  await one.app.isNewest(other.orvelId, "hi");
  await until(() => one.app.mailbox.getContactMailboxRoot(other.orvelId));
}

async function startThree() {
  const relays = await startRelays();
  const [anna, ben, eve] = await startPhones(relays, "Anna", "Ben", "Eve");
  await makeFriends(anna, ben);
  await makeFriends(eve, ben);
  return { relays, anna, ben, eve };
}

/** Somebody floods Ben while he is away. Anna's text comes last. */
async function startAfter(attack: () => Promise<string[]>, anna: Phone, ben: Phone) {
  await ben.stop();
  const ids = await attack();
  await anna.app.write(ben.orvelId, FRIENDS_TEXT);
  await ben.start();
  await until(async () => (await ben.app.texts(anna.orvelId)).includes(FRIENDS_TEXT));
  return ids;
}

test("a friend's text doesn't wait for a thousand signals of somebody else", async () => {
  const { relays, anna, ben, eve } = await startThree();
  const typing = { type: "typing", text: JSON.stringify({ isTyping: true }) };
  const attack = () => eve.app.flood(ben.orvelId, Array(1_000).fill(typing));
  const ids = await startAfter(attack, anna, ben);
  expect(acknowledged(relays, ids)).toBeLessThan(500);
});

test("nor for sessions that are opened one after another, and what came in them is read", async () => {
  const { relays, anna, ben, eve } = await startThree();
  const groupId = await anna.app.makeGroup("Friends", [ben.orvelId]);
  await until(async () => (await ben.app.texts(groupId)).length > 0);
  const written = Array.from({ length: 40 }, (_, i) => `${i}`);
  const attack = async () => {
    const payloads = written.map((text) => ({ type: "direct_msg", text }));
    const ids = await eve.app.flood(ben.orvelId, payloads, { inNewSessions: true });
    await anna.app.writeToGroup(groupId, "is Ben there?");
    return ids;
  };
  const ids = await startAfter(attack, anna, ben);
  await until(async () => (await ben.app.texts(groupId)).length > 1);
  await ben.app.write(eve.orvelId, "stop it");
  expect(acknowledged(relays, ids)).toBeLessThan(30);
  await passUntil(relays, () => acknowledged(relays, ids) === ids.length);
  const fromEve = (await ben.app.texts(eve.orvelId)).filter((text) => written.includes(text));
  expect(fromEve).toEqual(written);
});

test("a stranger's random bytes are dropped one at a time, and a stranger's words are read", async () => {
  const relays = await startRelays();
  const [anna, ben, cleo] = await startPhones(relays, "Anna", "Ben", "Cleo");
  await makeFriends(anna, ben);
  const stranger = createClient(relays.official);
  await stranger.register();
  const socket = await stranger.login();
  const ids = Array.from({ length: 2_000 }, () => randomUUID());
  const attack = async () => {
    for (const id of ids) {
      const [nonce, ciphertext] = [24, 99].map((length) => randomBytes(length).toString("base64"));
      socket.emit("envelope", { id, to: ben.orvelId, nonce, ciphertext });
    }
    await until(() => relays.official.hasTaken(ids.at(-1) ?? ""));
    await cleo.app.contacts.addByOrvelId(ben.orvelId);
    await cleo.app.write(ben.orvelId, "we met yesterday");
    return ids;
  };
  await startAfter(attack, anna, ben);
  expect(acknowledged(relays, ids)).toBeLessThan(1_000);
  await until(() => acknowledged(relays, ids) === ids.length);
  await until(async () => (await ben.app.texts(cleo.orvelId)).includes("we met yesterday"));
  socket.disconnect();
});

test("the rubbish of somebody blocked is fetched once, and not at every start", async () => {
  const { relays, anna, ben, eve } = await startThree();
  await ben.app.contacts.setBlocked(eve.orvelId, true);
  const attack = () => eve.app.sendRubbish(ben.orvelId, { count: 20, bytes: 1 << 20 });
  const ids = new Set(await startAfter(attack, anna, ben));
  /** What the relay was told to forget, on either way. */
  const forgotten = () =>
    relays.official.log
      .flatMap(({ name, body }) => {
        const { id, ackIds = [] } = body as { id?: string; ackIds?: string[] };
        return name === "envelope:ack" ? [id ?? ""] : ackIds;
      })
      .filter((id) => ids.has(id));
  await until(() => new Set(forgotten()).size === ids.size);
  const before = forgotten().length;
  await ben.stop();
  await anna.app.write(ben.orvelId, "still there?");
  await ben.start();
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("still there?"));
  expect(forgotten()).toHaveLength(before);
});

test("one text can't fill the phone: the rest of what it names comes when somebody looks", async () => {
  const { relays, ben, eve } = await startThree();
  const download = "GET /blob/download/:id";
  const answer = Buffer.alloc(40 << 20);
  relays.official.spoil(download, { status: 200, answer, times: Number.POSITIVE_INFINITY });
  const downloads = () => relays.official.log.filter(({ name }) => name === download).length;
  const sendFiles = async (count: number) => {
    const uris = Array.from({ length: count }, () => `blob:${randomUUID()}:key:nonce:token`);
    const text = `[multi:${count}]${uris.map((uri) => `[image:${uri}]`).join("")}${uris[0]}`;
    await eve.app.sendPayload(ben.orvelId, { type: "direct_msg", text });
    await ben.app.isNewest(eve.orvelId, uris[0] ?? "");
    return uris;
  };

  await ben.app.sayFreeBytes(100 << 20);
  await sendFiles(1);
  await pause(200);
  expect(downloads()).toBe(0);
  await ben.app.sayFreeBytes(null);
  const folder = `${await ben.app.files.documentDirectory()}media/`;
  const kept = async () =>
    (await ben.app.files.list(folder)).filter((name) => name.endsWith(".enc")).length;
  await sendFiles(7);
  await until(async () => (await kept()) === 4);
  await ben.restart();
  const uris = await sendFiles(7);
  await pause(500);
  expect(await kept()).toBeLessThanOrEqual(5); // 200 MB
  const before = downloads();
  await ben.app.resolveMedia(uris.at(-1));
  expect(downloads()).toBeGreaterThan(before);
});
