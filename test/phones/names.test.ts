import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { CAP_MAILBOX_LIST } from "@/utils/caps";
import { HOUR_MS } from "@/utils/durations";
import { passPatience, passUntil, withholdMailbox } from "./byName";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/** What the relay learns of two friends: everything that phones send it stands in its log. */

async function startFriends() {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  await talk(anna, ben, "hello");
  await talk(ben, anna, "hi");
  const knows = async ({ app }: Phone, { orvelId }: Phone) =>
    (await app.contacts.get(orvelId))?.caps?.includes(CAP_MAILBOX_LIST) &&
    (await app.isMailboxAuthed()) &&
    (await app.db.countOutboxJobs()) === 0;
  await until(async () => (await knows(anna, ben)) && (await knows(ben, anna)));
  return { relays, anna, ben };
}

async function talk(from: Phone, to: Phone, text: string): Promise<void> {
  await from.app.write(to.orvelId, text);
  await until(async () => (await to.app.texts(from.orvelId)).includes(text));
}

/** All envelopes that came since then, on any connection. */
const envelopesSince = ({ official }: Relays, since: number) =>
  official.log
    .slice(since)
    .filter(({ name }) => name.startsWith("envelope") && name !== "envelope:ack")
    .map((entry) => JSON.stringify(entry));

const newest = async ({ app }: Phone, { orvelId }: Phone) =>
  (await app.db.loadMessagesByChat(orvelId)).at(-1);

/** The reader looks at the chat, and the writer hears of it. */
async function isSeen(writer: Phone, reader: Phone): Promise<void> {
  await reader.app.preferences.set("readReceipts", true);
  await until(() => reader.app.client.isConnected());
  await reader.app.openChat(writer.orvelId);
  await until(async () => (await newest(writer, reader))?.deliveryStatus === "read");
}

test("no envelope between two friends bears a name", async () => {
  const { relays, anna, ben } = await startFriends();
  const before = relays.official.log.length;
  await talk(anna, ben, "are you there?");
  await isSeen(anna, ben);
  await talk(ben, anna, "yes");
  await ben.app.sendDeleteForEveryone(anna.orvelId, (await newest(ben, anna))?.id ?? "");
  await until(async () => !(await anna.app.texts(ben.orvelId)).includes("yes"));
  await anna.app.identity.updateStatus("at the lake");
  await until(
    async () =>
      (await ben.app.contacts.get(anna.orvelId))?.status?.includes("at the lake") ?? false,
  );

  const envelopes = envelopesSince(relays, before);
  expect(envelopes.length).toBeGreaterThanOrEqual(3);
  for (const { orvelId } of [anna, ben]) {
    expect(envelopes.filter((envelope) => envelope.includes(orvelId))).toEqual([]);
  }
});

test("a relay that keeps quiet gets the name after minutes, and not whose mailbox it was", async () => {
  const { relays, anna, ben } = await startFriends();
  const { official } = relays;
  const before = official.log.length;
  official.spoil("envelope:mb", { lost: true, times: 1 }); // it arrives, and nobody says so
  void anna.app.write(ben.orvelId, "one").catch(() => {});
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("one"));
  const letMailboxesIn = await withholdMailbox(relays, anna);
  for (const text of ["two", "three"]) void anna.app.write(ben.orvelId, text).catch(() => {});
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("three"));
  const byName = () =>
    envelopesSince(relays, before).filter((envelope) => envelope.includes(ben.orvelId));
  expect(byName()).toEqual([]);

  await passPatience(relays);
  await passUntil(relays, async () => (await anna.app.db.countOutboxJobs()) === 0);
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("three"));
  expect((await ben.app.texts(anna.orvelId)).slice(2)).toEqual(["one", "two", "three"]);
  expect(byName().length).toBeGreaterThan(0);
  for (const { id } of await anna.app.db.loadMessagesByChat(ben.orvelId)) {
    expect(byName().filter((envelope) => envelope.includes(id))).toEqual([]);
  }

  letMailboxesIn();
  await anna.hasMailbox();
  await isSeen(anna, ben);
});

/** From now on the relay tells a time 70 days ahead, until somebody puts an end to that. */
async function writeDuringLie({ official }: Relays, writer: Phone, reader: Phone): Promise<void> {
  const now = Date.now() + 70 * 24 * HOUR_MS;
  const lie = { status: 401, answer: { error: "stale_signature", now } };
  official.spoil("GET /turn/credentials", { ...lie, times: Number.POSITIVE_INFINITY });
  await writer.restart();
  await writer.hasMailbox();
  await writer.app.identity.updateStatus("at the lake");
  void writer.app.write(reader.orvelId, "hello?").catch(() => {});
}

test("a relay that lies about its time gets no name for it, and the text leaves with the right one", async () => {
  const { relays, anna, ben } = await startFriends();
  const { official } = relays;
  const before = official.log.length;
  await writeDuringLie(relays, anna, ben);
  const hasFailed = async () =>
    (await anna.app.db.loadOutboxJobs()).every((job) => job.failingSince);
  await until(async () => (await anna.app.db.countOutboxJobs()) === 2 && (await hasFailed()));

  official.spoil("GET /turn/credentials", {});
  official.dropConnections();
  await passUntil(relays, async () => (await anna.app.db.countOutboxJobs()) === 0);
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("hello?"));
  expect(envelopesSince(relays, before).filter((one) => one.includes(ben.orvelId))).toEqual([]);
});

test("one that goes on lying gets the name with the text alone, which is read by whoever knows the time", async () => {
  const { relays, anna, ben } = await startFriends();
  const { official } = relays;
  await ben.stop();
  const before = official.log.length;
  await writeDuringLie(relays, anna, ben);
  const named = () => envelopesSince(relays, before).filter((one) => one.includes(ben.orvelId));
  await passUntil(relays, () => named().length > 0);
  await passPatience(relays);
  expect(named()).toHaveLength(1);
  await anna.stop();
  official.spoil("GET /turn/credentials", {});
  await ben.start();
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("hello?"));
});

test("such a relay doesn't get the names of all contacts with a new status, which holds up no text", async () => {
  const { relays, anna, ben } = await startFriends();
  const letMailboxesIn = await withholdMailbox(relays, anna);
  const before = relays.official.log.length;
  await anna.app.identity.updateStatus("at the lake");
  await until(async () => (await anna.app.db.loadOutboxJobs())[0]?.attempts);
  await passPatience(relays);
  await relays.jump(50_000);
  await pause(500);
  expect(envelopesSince(relays, before).filter((one) => one.includes(ben.orvelId))).toEqual([]);
  void anna.app.write(ben.orvelId, "hello?").catch(() => {});
  await passPatience(relays);
  await passUntil(relays, async () => (await ben.app.texts(anna.orvelId)).includes("hello?"));
  expect(await anna.app.db.countOutboxJobs()).toBe(1);

  letMailboxesIn();
  await anna.hasMailbox();
  for (const _ of "12") await passPatience(relays); // after many failures it is tried again within minutes
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  expect((await ben.app.contacts.get(anna.orvelId))?.status).toBe("at the lake");
});

test("a text that had found no mailbox leaves without a name when the system starts the app", async () => {
  const { relays, anna, ben } = await startFriends();
  const before = relays.official.log.length;
  const letMailboxesIn = await withholdMailbox(relays, anna);
  void anna.app.write(ben.orvelId, "later").catch(() => {});
  await until(async () => (await anna.app.db.loadOutboxJobs())[0]?.attempts);
  await anna.stop();
  letMailboxesIn();
  await relays.jump(HOUR_MS / 4);
  await anna.start("scheduled messages");
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("later"));
  expect(envelopesSince(relays, before).filter((one) => one.includes(ben.orvelId))).toEqual([]);
});
