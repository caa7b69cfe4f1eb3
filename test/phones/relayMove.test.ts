import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Relay } from "../../relay/relay";
import { passUntil } from "./byName";
import { type Phone, startPhone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const MINUTE_MS = 60_000;
const DAY_MS = 1_440 * MINUTE_MS;

const hasText = async (phone: Phone, from: Phone, text: string) =>
  (await phone.app.texts(from.orvelId)).includes(text);
const hears = (phone: Phone, from: Phone, text: string) => until(() => hasText(phone, from, text));

const knows = async ({ port }: Relay, { orvelId }: Phone): Promise<boolean> =>
  (await fetch(`http://localhost:${port}/identity/${orvelId}`)).ok;

/** Visits to the relays that were left are some minutes apart. */
async function afterVisits(relays: Relays, isDone: () => Promise<boolean>): Promise<void> {
  while (!(await until(isDone, 10_000).catch(() => false))) await relays.jump(5 * MINUTE_MS);
}

async function startFriends() {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.scan(ben);
  await ben.scan(anna);
  await ben.app.write(anna.orvelId, "hello");
  await hears(anna, ben, "hello");
  return { relays, anna, ben };
}

/** The official relay has it, and Anna moves before she reads it. */
async function startWithMailAtOldAddress(text: string, beforeMove = (_: Relays) => {}) {
  const { relays, anna, ben } = await startFriends();
  const { official, selfHosted } = relays;
  const mailboxes = ["mailbox:auth:response", "POST /mailbox/fetch"];
  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  const id = await ben.app.write(anna.orvelId, text);
  await until(() => official.hasTaken(id));
  await ben.cut();
  for (const event of mailboxes) {
    official.spoil(event, { dropped: true, times: Number.POSITIVE_INFINITY });
  }
  await anna.restore();
  await until(() => anna.app.client.isConnected());
  beforeMove(relays);
  expect(await anna.app.moveTo(selfHosted.onion)).toEqual({ ok: true });
  for (const event of mailboxes) official.spoil(event, { delayMs: 0 });
  await ben.restore();
  return { relays, anna, ben };
}

/** Ben has written it without a network: it still waits on his phone. */
async function startWithWaitingText(text: string) {
  const { relays, anna, ben } = await startFriends();
  await ben.cut();
  await until(async () => !(await ben.app.client.isConnected()));
  await ben.app.write(anna.orvelId, text);
  return { relays, anna, ben };
}

test("after a move mail for the old address arrives, and in the end the account there is gone", async () => {
  const { relays, anna, ben } = await startWithMailAtOldAddress("to the old address");
  const { onion } = relays.selfHosted;
  expect(await anna.app.moveTo(onion)).toMatchObject({ error: "same_relay" });
  await afterVisits(relays, () => hasText(anna, ben, "to the old address"));
  await anna.app.write(ben.orvelId, "from my own relay");
  await hears(ben, anna, "from my own relay");
  await ben.app.write(anna.orvelId, "to your new address");
  await hears(anna, ben, "to your new address");
  expect(await knows(relays.official, anna)).toBe(true);

  await relays.jump(8 * DAY_MS);
  await afterVisits(relays, async () => !(await knows(relays.official, anna)));
  await until(async () => (await anna.app.homeRelay.getHomeRelaySetting()).previous === null);
  expect(await knows(relays.selfHosted, anna)).toBe(true);
  await ben.app.write(anna.orvelId, "a week later");
  await hears(anna, ben, "a week later");
});

test("mail for the old address arrives also while the new relay lies about the time", async () => {
  const request = "GET /turn/credentials";
  const answer = { error: "stale_signature", now: Date.now() + 70 * DAY_MS };
  const { relays, anna, ben } = await startWithMailAtOldAddress(
    "to the old address",
    ({ selfHosted }) =>
      selfHosted.spoil(request, { status: 401, answer, times: Number.POSITIVE_INFINITY }),
  );
  const { log } = relays.selfHosted;
  await until(() => log.filter(({ name }) => name === request).length > 1);
  await afterVisits(relays, () => hasText(anna, ben, "to the old address"));
});

test("mail from before the old relay was left arrives after a move back to it", async () => {
  const { relays, anna, ben } = await startFriends();
  const { official, selfHosted } = relays;
  await anna.stop();
  const id = await ben.app.write(anna.orvelId, "before the move");
  await until(() => official.hasTaken(id));
  await ben.stop(); // nobody repeats it
  const mailboxes = ["mailbox:auth:response", "POST /mailbox/fetch"];
  for (const event of mailboxes) {
    official.spoil(event, { dropped: true, times: Number.POSITIVE_INFINITY });
  }
  await anna.start();
  await anna.isOnline();
  expect(await anna.app.moveTo(selfHosted.onion)).toEqual({ ok: true });
  await relays.jump(4 * DAY_MS);
  await anna.hasMailbox();
  const lastDay = () => anna.app.mailbox.getLastMailboxConnectEpoch();
  const today = Math.floor((Date.now() + relays.aheadMs) / DAY_MS);
  await until(async () => {
    await relays.jump(20_000);
    return Number(await lastDay()) >= today; // the new relay has nothing more for her
  });

  expect(await anna.app.moveTo(null)).toEqual({ ok: true });
  for (const event of mailboxes) official.spoil(event, { delayMs: 0 });
  await passUntil(relays, () => hasText(anna, ben, "before the move"));
});

test("who moves back to a relay that has the keys of a lost phone can be written to by strangers", async () => {
  const relays = await startRelays();
  const [lost, ben] = await startPhones(relays, "Anna", "Ben");
  expect(await lost.app.moveTo(relays.selfHosted.onion)).toEqual({ ok: true });
  const backup = await lost.app.backUp();
  await lost.stop();
  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  await anna.isOnline();
  await until(async () => (await anna.app.db.getAcceptedSpkKeyId()) !== null);

  expect(await anna.app.moveTo(null)).toEqual({ ok: true });
  await anna.isOnline();
  await until(() => relays.official.log.some(({ name }) => name === "prekeys:upload"));
  await ben.app.contacts.addByOrvelId(anna.orvelId);
  const id = await ben.app.write(anna.orvelId, "who are you?");
  await until(() => relays.official.hasTaken(id));
  await ben.stop(); // nobody repeats it
  await hears(anna, ben, "who are you?");
});

test("a move that is begun twice, since it takes long, leaves the old relay its week", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const { onion } = relays.selfHosted;
  const move = () => anna.app.moveTo(onion);
  expect(await Promise.all([move(), move()])).toEqual([{ ok: true }, { ok: true }]);
  const { relay, previous, older = [] } = await anna.app.homeRelay.getHomeRelaySetting();
  expect([relay, previous?.relay, older]).toEqual([{ onion }, null, []]);
});

test("a second move leaves no mail behind, and no relay can repeat a deletion at home", async () => {
  const { relays, anna, ben } = await startWithWaitingText("to the first address");

  const third = await relays.startAnother();
  expect(await anna.app.moveTo(relays.selfHosted.onion)).toEqual({ ok: true });
  await anna.isOnline();
  await relays.official.stop(); // can't be emptied now
  expect(await anna.app.moveTo(third.onion)).toEqual({ ok: true });
  await anna.isOnline();
  await relays.official.restart();
  await ben.restore();
  await afterVisits(relays, () => hasText(anna, ben, "to the first address"));
  await afterVisits(relays, async () => !(await knows(relays.official, anna)));

  const deletion = relays.official.log.find(({ name }) => name === "DELETE /identity/:id");
  const repeated = await fetch(`http://localhost:${third.port}/identity/${anna.orvelId}`, {
    method: "DELETE",
    body: JSON.stringify(deletion?.body),
  });
  expect(repeated.ok).toBe(true);
  await until(() => knows(third, anna));
});

test("a profile left in the middle of a deletion changes nothing of the next one's", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  await anna.isOnline();
  await anna.app.moveTo(relays.selfHosted.onion);
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  await anna.app.profiles.switchProfile(work.slotId);
  await relays.jump(3 * DAY_MS);
  await anna.isOnline();
  await anna.app.moveTo(relays.selfHosted.onion);
  await relays.jump(5 * DAY_MS);
  const deletion = "DELETE /identity/:id";
  relays.official.spoil(deletion, { delayMs: 8_000 });
  await anna.app.profiles.switchProfile("self");
  await until(() => relays.official.log.some(({ name }) => name === deletion), 30_000);
  await anna.app.profiles.switchProfile(work.slotId);
  await pause(5_000);
  expect((await anna.app.homeRelay.getHomeRelaySetting()).previous).not.toBeNull();
});
