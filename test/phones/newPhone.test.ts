import { expect, test } from "vitest";
import { passUntil } from "./byName";
import { type Phone, startPhone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

const seesTexts = (phone: Phone, peer: Phone, ...texts: string[]) =>
  until(async () => {
    expect(await phone.app.texts(peer.orvelId)).toEqual(texts);
    return true;
  });

async function startFriends(relays: Relays): Promise<[anna: Phone, ben: Phone]> {
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "hello");
  await seesTexts(ben, anna, "hello");
  return [anna, ben];
}

test("an identity on a new phone gets what contacts and strangers write, also in the week before", async () => {
  const relays = await startRelays();
  const [lost, ben, carl, dora] = await startPhones(relays, "Anna", "Ben", "Carl", "Dora");
  await lost.app.contacts.addByOrvelId(ben.orvelId);
  await lost.app.write(ben.orvelId, "hello");
  await seesTexts(ben, lost, "hello");
  await ben.app.contacts.acceptContact(lost.orvelId);
  await ben.app.write(lost.orvelId, "hi");
  await seesTexts(lost, ben, "hello", "hi");
  const backup = await lost.app.backUp();
  await lost.stop();
  await ben.app.write(lost.orvelId, "one");
  await dora.app.contacts.addByOrvelId(lost.orvelId);
  await dora.app.write(lost.orvelId, "do you remember me?");
  await relays.jump(3 * DAY_MS);
  await ben.app.write(lost.orvelId, "two");
  await until(async () => (await ben.app.db.countOutboxJobs()) === 0); // a relay has it
  await relays.jump(3 * DAY_MS);

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  await anna.isOnline();
  await until(() => relays.official.log.some(({ name }) => name === "prekeys:upload"));
  await carl.app.contacts.addByOrvelId(anna.orvelId);
  await carl.app.write(anna.orvelId, "who are you?");
  await seesTexts(anna, carl, "who are you?");
  await seesTexts(anna, ben, "hello", "hi", "one", "two");
  await seesTexts(anna, dora, "do you remember me?");
  for (const peer of [ben, dora]) {
    const before = await peer.app.texts(anna.orvelId);
    await anna.app.write(peer.orvelId, "I am back");
    await seesTexts(peer, anna, ...before, "I am back");
  }
});

test("friends hear of a new phone within minutes, though its relay takes no keys at first", async () => {
  const relays = await startRelays();
  const [lost, ben] = await startFriends(relays);
  const backup = await lost.app.backUp();
  await lost.stop();
  await ben.app.write(lost.orvelId, "are you there?");

  relays.official.spoil("prekeys:upload", { dropped: true, times: 3 });
  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  const restoredAtMs = relays.aheadMs;
  const hasText = async () => (await anna.app.texts(ben.orvelId)).includes("are you there?");
  await passUntil(relays, hasText);
  expect(relays.aheadMs - restoredAtMs).toBeLessThan(5 * 60_000);
});

test("what a friend's new phone has missed comes, though the one that was to repeat it is lost as well", async () => {
  const relays = await startRelays();
  const [firstAnna, firstBen] = await startFriends(relays);
  const backupOfBen = await firstBen.app.backUp();
  await firstBen.stop();
  await firstAnna.app.write(firstBen.orvelId, "where are you?");

  const { official } = relays;
  const isBusy = { answer: { ok: false, error: "busy" }, times: Number.POSITIVE_INFINITY };
  official.spoil("envelope:mb", isBusy);
  const ben = await startPhone({ relays });
  ben.orvelId = await ben.app.restore(backupOfBen);
  await until(() => ben.app.mailbox.getContactMailboxRoot(firstAnna.orvelId)); // she has answered
  const backupOfAnna = await firstAnna.app.backUp();
  await firstAnna.stop();
  official.spoil("envelope:mb", {});

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backupOfAnna);
  await passUntil(relays, async () => {
    expect(await ben.app.texts(anna.orvelId)).toEqual(["hello", "where are you?"]);
    return true;
  });
});

test("what was written to a group since the phone was lost arrives, but nothing from before one came", async () => {
  const relays = await startRelays();
  const [ben, lost, carl] = await startPhones(relays, "Ben", "Anna", "Carl");
  for (const peer of [lost, carl]) {
    await ben.scan(peer);
    await peer.scan(ben);
  }
  const groupId = await ben.app.makeGroup("Hikers", [carl.orvelId]);
  await ben.app.writeToGroup(groupId, "about Anna's present");
  await until(async () => (await carl.app.texts(groupId)).length === 2);
  await ben.app.groups.addMember(groupId, lost.orvelId);
  await ben.app.writeToGroup(groupId, "welcome");
  await until(async () => (await lost.app.texts(groupId)).length === 1);
  const backup = await lost.app.backUp();
  await lost.stop();
  await ben.app.writeToGroup(groupId, "tomorrow at nine");
  await until(async () => (await ben.app.db.countOutboxJobs()) === 0);
  await relays.jump(DAY_MS);

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  await until(async () => (await anna.app.texts(groupId)).includes("Ben: tomorrow at nine"));
  await ben.app.writeToGroup(groupId, "the last one");
  await until(async () => (await anna.app.texts(groupId)).includes("Ben: the last one"));
  const texts = ["welcome", "tomorrow at nine", "the last one"].map((text) => `Ben: ${text}`);
  expect(await anna.app.texts(groupId)).toEqual(texts);
});

test("a new phone hears members of a group who were never contacts", async () => {
  const relays = await startRelays();
  const [anna, lost, carl] = await startPhones(relays, "Anna", "Ben", "Carl");
  for (const peer of [lost, carl]) {
    await anna.scan(peer);
    await peer.scan(anna);
  }
  const groupId = await anna.app.makeGroup("Hikers", [lost.orvelId, carl.orvelId]);
  for (const [i, from] of [carl, lost, carl, lost].entries()) {
    await until(() => from.app.db.getGroup(groupId));
    await from.app.writeToGroup(groupId, `text ${i}`);
    for (const { app } of [carl, lost]) {
      await until(async () => (await app.texts(groupId)).some((one) => one.endsWith(`text ${i}`)));
    }
  }
  const hasToken = ({ name, body }: { name: string; body: unknown }) =>
    name === "envelope:v2" && (body as { to: string }).to === lost.orvelId;
  expect(relays.official.log.some(hasToken)).toBe(true);
  const backup = await lost.app.backUp();
  await lost.stop();

  const ben = await startPhone({ relays });
  ben.orvelId = await ben.app.restore(backup);
  await ben.isOnline();
  await until(async () => (await ben.app.db.countOutboxJobs()) === 0);
  await carl.app.writeToGroup(groupId, "do you hear me?");
  await until(async () => (await ben.app.texts(groupId)).includes("Carl: do you hear me?"));
});

test("what is written to a group just after a restore leaves, though the app is closed meanwhile", async () => {
  const relays = await startRelays();
  const [lost, ben] = await startPhones(relays, "Anna", "Ben");
  await lost.scan(ben);
  await ben.scan(lost);
  const groupId = await lost.app.makeGroup("Hikers", [ben.orvelId]);
  await until(() => ben.app.db.getGroup(groupId));
  const backup = await lost.app.backUp();
  await lost.stop();
  await ben.stop(); // nobody answers

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  // They wait for an answer.
  for (const text of ["one", "two"]) anna.app.writeToGroup(groupId, text).catch(() => {});
  await until(async () => (await anna.app.texts(groupId)).includes("two"));
  await anna.kill();
  await relays.jump(HOUR_MS);
  await anna.start();
  anna.app.writeToGroup(groupId, "three").catch(() => {});
  await ben.start();
  await passUntil(relays, async () => (await ben.app.texts(groupId)).includes("Anna: three"));
  expect(await ben.app.texts(groupId)).toEqual([
    "Anna: Group created: Hikers",
    ...["one", "two", "three"].map((text) => `Anna: ${text}`),
  ]);
});

/** Nobody has them, and no relay knows them. */
const strangers = (count: number): string[] =>
  Array.from({ length: count }, (_, i) => `AAA-AAAA-${String(i).padStart(4, "0")}`);

test.each([
  ["a small group", 0],
  ["a large one, whose texts name no members", 70],
])("an owner who restores an older backup hears of members added since: %s", async (_, others) => {
  const relays = await startRelays();
  const [lost, ben, carl, dora] = await startPhones(relays, "Anna", "Ben", "Carl", "Dora");
  for (const peer of [ben, carl, dora]) await lost.scan(peer);
  const founders = [ben.orvelId, dora.orvelId, ...strangers(others)];
  const groupId = await lost.app.makeGroup("Hikers", founders);
  await lost.app.groups.setMemberRole(groupId, ben.orvelId, "admin");
  await until(async () => (await ben.app.db.getGroup(groupId))?.admins);
  const backup = await lost.app.backUp();
  await lost.app.groups.addMember(groupId, carl.orvelId);
  const knowsCarl = async ({ app }: Phone) =>
    (await app.db.getGroup(groupId))?.members.includes(carl.orvelId);
  for (const phone of [ben, carl, dora]) await until(() => knowsCarl(phone));
  await lost.stop();
  await dora.app.groups.leaveGroup(groupId); // then nobody has the list as the owner signed it
  for (const { app } of [ben, carl]) {
    await until(async () => !(await app.db.getGroup(groupId))?.members.includes(dora.orvelId));
  }

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  await until(() => knowsCarl(anna));
  await until(async () => !(await anna.app.db.getGroup(groupId))?.members.includes(dora.orvelId));
  await carl.app.writeToGroup(groupId, "am I in?");
  await until(async () => (await anna.app.texts(groupId)).includes("Carl: am I in?"));
  await anna.app.writeToGroup(groupId, "you are");
  for (const { app } of [ben, carl]) {
    await until(async () => (await app.texts(groupId)).includes("Anna: you are"));
  }
});

test.each([
  ["", false],
  [", which lives on another relay", true],
])(
  "a friend repeats a month's texts once he knows the mailboxes of the new phone%s",
  async (_, hasMoved) => {
    const relays = await startRelays();
    const home = hasMoved ? relays.selfHosted : undefined;
    const lost = await startPhone({ relays, name: "Anna", home });
    const [ben, carl] = await startPhones(relays, "Ben", "Carl");
    for (const peer of [lost, carl]) {
      await ben.scan(peer);
      await peer.scan(ben);
    }
    const groupId = await ben.app.makeGroup("Hikers", [lost.orvelId, carl.orvelId]);
    await until(async () => (await lost.app.texts(groupId)).length === 1);
    await lost.app.write(ben.orvelId, "hello");
    await seesTexts(ben, lost, "hello");
    const phrase = await lost.app.recoveryPhrase();
    await lost.stop();
    const hasNothingWaiting = async () => (await ben.app.db.countOutboxJobs()) === 0;
    await ben.app.write(lost.orvelId, "one");
    await ben.app.writeToGroup(groupId, "at nine");
    await until(hasNothingWaiting);
    await relays.jump(20 * DAY_MS);
    await ben.app.write(lost.orvelId, "two");
    await until(hasNothingWaiting);

    const anna = await startPhone({ relays });
    // The official relay doesn't know who lived on another one.
    anna.orvelId = await anna.app.restoreFromPhrase(phrase, false, hasMoved);
    await anna.isOnline();
    await until(async () => (await anna.app.db.getAcceptedSpkKeyId()) !== null);
    await anna.hasMailbox();
    await ben.hasMailbox();
    await anna.app.contacts.addByOrvelId(ben.orvelId);
    await anna.app.write(ben.orvelId, "I am back"); // faster than what tells her mailboxes
    await until(async () => (await ben.app.texts(anna.orvelId)).includes("I am back"));
    await until(hasNothingWaiting);
    await anna.scan(ben);
    await seesTexts(anna, ben, "I am back", "one", "two");
    await until(async () => (await anna.app.texts(groupId)).includes("Ben: at nine"));
  },
);

test("a new phone hears friends though its relay has gone back to the keys of the lost one", async () => {
  const relays = await startRelays();
  const friends = await startFriends(relays);
  // Whoever has the greater ID writes in a session of his own.
  const [lost, ben] = friends.sort((one, other) => (one.orvelId < other.orvelId ? -1 : 1));
  if (!lost || !ben) throw new Error("nobody");
  await lost.app.write(ben.orvelId, "hi");
  await until(async () => (await ben.app.texts(lost.orvelId)).includes("hi"));
  const goBack = relays.official.remember();
  const backup = await lost.app.backUp();
  await lost.stop();
  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  await anna.isOnline();
  await ben.app.write(anna.orvelId, "welcome back");
  const hears = (text: string) => async () => (await anna.app.texts(ben.orvelId)).includes(text);
  await passUntil(relays, hears("welcome back"));

  goBack();
  await ben.app.db.deleteAllSessions(anna.orvelId);
  // The relay may not be back yet: then the text waits.
  await ben.app.write(anna.orvelId, "do you hear me?").catch(() => {});
  await passUntil(relays, hears("do you hear me?"));
});

test("a photo that still waited when the backup was made doesn't reach its group as words", async () => {
  const relays = await startRelays();
  const [lost, ben] = await startFriends(relays);
  const groupId = await lost.app.makeGroup("Hikers", [ben.orvelId]);
  await until(async () => (await ben.app.texts(groupId)).length === 1);
  const uri = `${await lost.app.files.documentDirectory()}photo.jpg`;
  await lost.app.files.writeBytes(uri, new Uint8Array(1000).fill(7));
  await lost.cut();
  lost.app.sendFiles(groupId, [{ uri, type: "image/jpeg" }]).catch(() => {});
  await until(async () => (await lost.app.texts(groupId)).length === 2);
  const backup = await lost.app.backUp();
  await lost.stop();

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  await anna.app.writeToGroup(groupId, "I am back");
  await until(async () => (await ben.app.texts(groupId)).includes("Anna: I am back"));
  expect(await ben.app.texts(groupId)).toEqual(["Anna: Group created: Hikers", "Anna: I am back"]);
});
