import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { type Phone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const HOUR_MS = 3_600_000;

/** What both sides must see alike. */
async function historyOf(phone: Phone, peer: Phone) {
  const messages = await phone.app.db.loadMessagesByChat(peer.orvelId);
  return messages.map(({ id, body, direction, replyToId, deleted, attachments }) => ({
    id,
    body,
    from: direction === "out" ? phone.orvelId : peer.orvelId,
    replyToId,
    deleted: Boolean(deleted),
    media: (attachments ?? []).map(({ uri }) => uri),
  }));
}

async function agree(anna: Phone, ben: Phone, count: number): Promise<void> {
  await until(async () => {
    const annas = await historyOf(anna, ben);
    expect(annas).toHaveLength(count);
    expect(await historyOf(ben, anna)).toEqual(annas);
    return true;
  });
}

test("both histories agree after restarts, a night without network and a changed day", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const question = await anna.app.write(ben.orvelId, "where do we meet?");
  await agree(anna, ben, 1);
  await ben.app.contacts.acceptContact(anna.orvelId);
  const answer = await ben.app.write(anna.orvelId, "at the bridge", question);
  await agree(anna, ben, 2);
  await anna.app.messages.toggleReaction(ben.orvelId, answer, "👍");

  await ben.restart();
  const uri = `${await ben.app.files.documentDirectory()}map.jpg`;
  const picture = randomBytes(20_000);
  await ben.app.files.writeBytes(uri, picture);
  await ben.app.sendFiles(anna.orvelId, [{ uri, type: "image/jpeg" }]);
  await ben.app.sendDeleteForEveryone(anna.orvelId, answer);
  await agree(anna, ben, 3);

  await ben.cut();
  await until(async () => !(await ben.app.client.isConnected()));
  const wrong = await ben.app.write(anna.orvelId, "I'm late");
  const right = await ben.app.write(anna.orvelId, "I'm early", question);
  await ben.app.sendDeleteForEveryone(anna.orvelId, wrong);
  await relays.jump(10 * HOUR_MS);
  await anna.isOnline();
  await anna.app.write(ben.orvelId, "good morning");
  await anna.restart();
  await ben.restore();
  await until(async () => (await anna.app.db.getMessage(right)) !== null);
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("good morning"));
  await relays.jump(24 * HOUR_MS);
  await Promise.all([anna.isOnline(), ben.isOnline()]);
  await anna.app.write(ben.orvelId, "and today?");
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("and today?"));
  await Promise.all([anna.restart(), ben.restart()]);

  const inAnyOrder = async (phone: Phone, peer: Phone) =>
    (await historyOf(phone, peer)).filter(({ id }) => id !== wrong).sort(byId);
  const byId = (a: { id: string }, b: { id: string }) => (a.id < b.id ? -1 : 1);
  expect(await inAnyOrder(anna, ben)).toEqual(await inAnyOrder(ben, anna));
  expect(await inAnyOrder(anna, ben)).toHaveLength(6);
  expect(await anna.app.texts(ben.orvelId)).not.toContain("I'm late");
  expect((await anna.app.openMedia(ben.orvelId)).map((bytes) => bytes?.length)).toEqual([20_000]);
  expect((await anna.app.db.getMessage(answer))?.deleted).toBe(true);
});

test("a relay that loses every third answer doubles no text, and shows no error for one that arrives", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "0");
  await ben.app.isNewest(anna.orvelId, "0");
  for (const event of ["envelope", "envelope:v2", "envelope:mb"]) {
    relays.official.spoil(event, { lost: true, every: 3, times: Number.POSITIVE_INFINITY });
  }
  const texts = ["0"];
  const sending: Promise<unknown>[] = [];
  for (let i = 1; i <= 9; i++) {
    texts.push(`${i}`);
    sending.push(anna.app.write(ben.orvelId, `${i}`).catch(() => {}));
  }
  const hasFailed = async () =>
    (await anna.app.db.loadMessagesByChat(ben.orvelId)).some(
      ({ deliveryStatus }) => deliveryStatus === "failed",
    );
  await until(async () => {
    expect(await hasFailed()).toBe(false);
    await relays.jump(5000); // an answer is waited for that long, and more
    return (await ben.app.texts(anna.orvelId)).length >= texts.length;
  });
  await Promise.all(sending);
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0 || relays.jump(5000));
  expect(await hasFailed()).toBe(false);
  expect(await ben.app.texts(anna.orvelId)).toEqual(texts);
});

test("while Ben's key is doubtful zero trust sends nothing, and without it texts go out", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await anna.app.write(ben.orvelId, "before");
  await ben.app.isNewest(anna.orvelId, "before");
  await anna.app.preferences.set("mutedChats", [ben.orvelId]);
  const anotherKey = randomBytes(32).toString("base64");
  relays.official.lieAbout(ben.orvelId, { publicKey: anotherKey });
  await anna.app.contacts.checkKey(ben.orvelId);
  expect((await anna.app.contacts.changedKeys())[ben.orvelId]).toBe(anotherKey);

  await anna.cut();
  await until(async () => !(await anna.app.client.isConnected()));
  const waiting = await anna.app.write(ben.orvelId, "written offline");
  await relays.jump(25 * HOUR_MS);
  await anna.restore();
  await anna.isOnline();
  await until(async () => (await anna.app.db.getMessage(waiting))?.deliveryStatus === "failed");
  await anna.app.contacts.setZeroTrust(ben.orvelId, true);
  await anna.app.messages.loadChat(ben.orvelId);
  const refused = /zero_trust_blocked/;
  await expect(anna.app.write(ben.orvelId, "new")).rejects.toThrow(refused);
  await expect(anna.app.retryFailed(ben.orvelId)).rejects.toThrow(refused);
  expect(await anna.app.texts(ben.orvelId)).toEqual(["before", "written offline"]);

  await anna.app.contacts.setZeroTrust(ben.orvelId, false);
  await anna.app.retryFailed(ben.orvelId);
  await anna.app.write(ben.orvelId, "new");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 3);
  expect(await ben.app.texts(anna.orvelId)).toEqual(["before", "written offline", "new"]);
});
