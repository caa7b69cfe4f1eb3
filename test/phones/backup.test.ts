import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const reads = (phone: Phone, chatId: string, ...texts: string[]) =>
  until(async () => {
    expect(await phone.app.texts(chatId)).toEqual(texts);
    return true;
  });

/** Both are contacts of each other, and have written. */
async function befriend(anna: Phone, peer: Phone): Promise<void> {
  await anna.scan(peer);
  await anna.app.write(peer.orvelId, "hello");
  await reads(peer, anna.orvelId, "hello");
  await peer.app.contacts.acceptContact(anna.orvelId);
  await peer.app.write(anna.orvelId, "hi");
  await reads(anna, peer.orvelId, "hello", "hi");
}

test("a lost phone's account lives on: whoever writes first is read", async () => {
  const relays = await startRelays();
  const [lost, ben, dora] = await startPhones(relays, "Anna", "Ben", "Dora");
  const carla = await startPhone({ relays, name: "Carla", home: relays.selfHosted });
  await befriend(lost, ben);
  await befriend(lost, carla);
  await lost.app.contacts.setNickname(ben.orvelId, "Benny");
  const groupId = await lost.app.makeGroup("Hikers", [ben.orvelId]);
  await until(() => ben.app.db.getGroup(groupId));
  const backup = await lost.app.backUp();
  await lost.stop();

  const anna = await startPhone({ relays, hasSlowStorage: true });
  await anna.app.preferences.set("leftGroupIds", [groupId]); // by another profile of this phone
  const cutShort = anna.app.restore(backup).catch(() => {});
  await until(async () => (await anna.app.db.loadContacts()).length > 0);
  await anna.kill();
  await cutShort;
  await anna.start();
  anna.orvelId = (await anna.app.identity.identity())?.orvelId ?? "";
  expect(anna.orvelId).toBe(lost.orvelId); // its contacts are there, so all the rest is
  expect(await anna.app.identity.displayName()).toBe("Anna");
  expect(await anna.app.db.getContact(ben.orvelId)).toMatchObject({ name: "Benny" });
  expect(await anna.app.db.loadGroups()).toMatchObject([{ id: groupId, name: "Hikers" }]);
  await reads(anna, ben.orvelId, "hello", "hi");
  await anna.isOnline();
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0); // they know the new phone

  await dora.app.contacts.addByOrvelId(anna.orvelId);
  await dora.app.write(anna.orvelId, "do we know each other?");
  for (const peer of [ben, carla]) await peer.app.write(anna.orvelId, "are you there?");
  await reads(anna, dora.orvelId, "do we know each other?");
  for (const peer of [ben, carla]) {
    await reads(anna, peer.orvelId, "hello", "hi", "are you there?");
  }
  await ben.app.writeToGroup(groupId, "to the top");
  await until(async () => (await anna.app.texts(groupId)).includes("Benny: to the top"));
});

test.each([
  ["", false],
  [", also when the phone dies before it has told them", true],
])("the phrase first and the file later: contacts learn of the new phone%s", async (_, isCut) => {
  const relays = await startRelays();
  const [lost, ben] = await startPhones(relays, "Anna", "Ben");
  await befriend(lost, ben);
  const backup = await lost.app.backUp();
  const phrase = await lost.app.recoveryPhrase();
  await lost.stop();

  const anna = await startPhone({ relays, hasSlowStorage: isCut });
  anna.orvelId = await anna.app.restoreFromPhrase(phrase);
  expect(anna.orvelId).toBe(lost.orvelId);
  await anna.isOnline();
  await until(() => anna.app.db.getAcceptedSpkKeyId());
  const restoring = anna.app.restore(backup).catch(() => {});
  if (isCut) {
    await until(async () => (await anna.app.db.loadContacts()).length > 0);
    await anna.kill();
  }
  await restoring;
  await anna.start();
  await until(async () => (await anna.app.db.loadUnfinishedRestore()) === null);
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
  await ben.app.write(anna.orvelId, "are you there?");
  await reads(anna, ben.orvelId, "hello", "hi", "are you there?");
});

test("a restored profile says whom to add again, until the user has closed it", async () => {
  const lost = await startPhone({ name: "Anna" });
  const phrase = await lost.app.recoveryPhrase();
  const before = Date.now();
  const backup = await lost.app.backUp();
  await lost.stop();
  const anna = await startPhone();
  const shown = () => anna.app.restoredIdentity.restored();

  const orvelId = await anna.app.restoreFromPhrase(phrase);
  await anna.restart();
  expect(await shown()).toEqual({ orvelId, backupAt: null });
  await anna.app.restore(backup);
  const { backupAt } = (await shown()) ?? {};
  expect(backupAt).toBeGreaterThanOrEqual(before);
  expect(backupAt).toBeLessThan(Date.now());

  await anna.app.lock.showDecoy();
  expect(await shown()).toBeNull();
  await anna.app.lock.showReal();
  expect(await shown()).toEqual({ orvelId, backupAt });
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  await anna.app.profiles.switchProfile(work.slotId);
  expect(await shown()).toBeNull();
  await anna.app.profiles.switchProfile("self");
  expect(await shown()).toEqual({ orvelId, backupAt });

  await anna.app.restoredIdentity.dismiss();
  await anna.restart();
  await anna.app.restore(backup); // it knows nobody whom this phone doesn't
  expect(await shown()).toBeNull();
});

test("a restore only adds, and what fails changes nothing", async () => {
  const relays = await startRelays();
  const [anna, ben, carl] = await startPhones(relays, "Anna", "Ben", "Carl");
  await befriend(anna, ben);
  await anna.scan(carl);
  const uri = `${await anna.app.files.documentDirectory()}photo.jpg`;
  await anna.app.files.writeBytes(uri, new Uint8Array(1000).fill(7));
  await anna.app.sendFiles(ben.orvelId, [{ uri, type: "image/jpeg" }]);
  const takenBack = await anna.app.write(ben.orvelId, "a secret");
  const left = await anna.app.makeGroup("Once", [ben.orvelId]);
  const backup = await anna.app.backUp();

  await anna.app.groups.leaveGroup(left);
  await anna.app.messages.softDelete(ben.orvelId, takenBack);
  await anna.app.contacts.setBlocked(carl.orvelId, true);
  await anna.app.preferences.set("appLockEnabled", true);
  await anna.app.preferences.set("lockTimeoutMin", 15);
  await anna.app.preferences.set("readReceipts", true);
  await anna.app.write(ben.orvelId, "newer");
  const state = async () => ({
    identity: (await anna.app.identity.identity())?.orvelId,
    contacts: await anna.app.db.loadContacts(),
    messages: await anna.app.db.loadMessagesByChat(ben.orvelId),
    groups: await anna.app.db.loadGroups(),
  });
  const before = await state();

  const cutOff = { ...backup, ciphertext: backup.ciphertext.slice(0, 4000) };
  for (const [envelope, passphrase] of [
    [backup, "another horse in the rain"],
    [cutOff, undefined],
  ] as const) {
    await expect(anna.app.restore(envelope, { passphrase })).rejects.toThrow(
      "Incorrect passphrase or corrupted backup",
    );
  }
  expect(await anna.app.preferences.readReceipts()).toBe(true);

  expect(await anna.app.restore(backup)).toBe(anna.orvelId);
  expect(await state()).toEqual(before);
  const { appLockEnabled, lockTimeoutMin, readReceipts } = anna.app.preferences;
  expect([await appLockEnabled(), await lockTimeoutMin(), await readReceipts()]).toEqual([
    true,
    15,
    false,
  ]);
});

test("timers come back, and texts with their own times, also where the clock is behind", async () => {
  const relays = await startRelays();
  const [lost, ben] = await startPhones(relays, "Anna", "Ben");
  await befriend(lost, ben);
  await lost.app.messages.setChatEphemeralTimer(ben.orvelId, 300);
  const times = async ({ app }: Phone) =>
    (await app.db.loadMessagesByChat(ben.orvelId)).map(({ createdAt }) => createdAt);
  const before = await times(lost);
  const backup = await lost.app.backUp();
  await lost.stop();

  const anna = await startPhone({ clockAheadMs: -3_600_000 });
  await anna.app.restore(backup);
  expect(await times(anna)).toEqual(before);
  expect(await anna.app.messages.getEphemeralTimer(ben.orvelId)).toBe(300);
  await anna.app.messages.setChatEphemeralTimer(ben.orvelId, 0);
  await anna.app.restore(backup);
  expect(await anna.app.messages.getEphemeralTimer(ben.orvelId)).toBe(0);
});

test("a group that the user was removed from stays closed after a restore", async () => {
  const relays = await startRelays();
  const [lost, ben] = await startPhones(relays, "Anna", "Ben");
  await befriend(lost, ben);
  const groupId = await ben.app.makeGroup("Hikers", [lost.orvelId]);
  await until(() => lost.app.db.getGroup(groupId));
  await ben.app.groups.removeMember(groupId, lost.orvelId);
  await until(async () => (await lost.app.db.getGroup(groupId))?.removed);
  const backup = await lost.app.backUp();
  await lost.stop();

  const anna = await startPhone({ relays });
  await anna.app.restore(backup);
  await expect(anna.app.writeToGroup(groupId, "anybody?")).rejects.toThrow("group_removed");
});

test("another identity takes the place of the present one only after a yes", async () => {
  const relays = await startRelays();
  const [anna, ben, carl] = await startPhones(relays, "Anna", "Ben", "Carl");
  await befriend(anna, carl);
  const phrase = await ben.app.recoveryPhrase();
  await ben.stop();
  expect(await anna.app.restoreFromPhrase(phrase)).toBe("");
  expect((await anna.app.identity.identity())?.orvelId).toBe(anna.orvelId);
  await anna.app.write(carl.orvelId, "still me");
  await reads(carl, anna.orvelId, "hello", "hi", "still me");

  await carl.cut();
  await anna.cut();
  await anna.app.write(carl.orvelId, "never sent").catch(() => {});
  expect(await anna.app.restoreFromPhrase(phrase, true)).toBe(ben.orvelId);
  expect(await anna.app.db.loadRatchetSession(carl.orvelId)).toBeNull();
  await Promise.all([anna.restore(), carl.restore()]);
  await anna.restart();
  await anna.isOnline();
  expect((await anna.app.identity.identity())?.orvelId).toBe(ben.orvelId);
  await anna.app.write(carl.orvelId, "somebody else");
  await reads(carl, ben.orvelId, "somebody else");
  expect(await carl.app.db.loadSendersOfGaps()).toEqual([]); // or he would ask for what Anna wrote
  expect(await carl.app.texts(anna.orvelId)).not.toContain("never sent");
});

test("while the keys of a restored identity can't be stored, nobody goes on as the one it replaces", async () => {
  const [anna, ben] = [await startPhone({ name: "Anna" }), await startPhone({ name: "Ben" })];
  const backup = await ben.app.backUp();
  await anna.app.setFault("secureStore.setItem", "fail");
  await expect(anna.app.restore(backup, { mayReplace: true })).rejects.toThrow("setItem");
  expect(await anna.app.identity.identity()).toBeNull();
  await anna.app.setFault("secureStore.setItem", null);
  await anna.app.identity.hydrate(); // as "Retry" does
  expect((await anna.app.identity.identity())?.orvelId).toBe(ben.orvelId);
});

test("a restore that has failed doesn't take back later what was chosen since", async () => {
  const anna = await startPhone({ name: "Anna" });
  const backup = await anna.app.backUp();
  await anna.app.setFault("secureStore.setItem", "fail");
  await expect(anna.app.restore(backup)).rejects.toThrow("setItem");
  await anna.app.setFault("secureStore.setItem", null);
  await anna.app.identity.updateProfile("Anna Maria", "#3b82f6");
  await anna.app.identity.updateStatus("on my way");
  await anna.app.preferences.set("readReceipts", true);
  await anna.restart();
  await until(() => anna.app.preferences.hydrated());
  expect(await anna.app.identity.displayName()).toBe("Anna Maria");
  expect(await anna.app.identity.profileStatus()).toBe("on my way");
  expect(await anna.app.preferences.readReceipts()).toBe(true);
});

test("whoever takes another one's place is in none of their groups, and tells nobody there", async () => {
  const relays = await startRelays();
  const [anna, ben, carl] = await startPhones(relays, "Anna", "Ben", "Carl");
  await befriend(anna, carl);
  const groupId = await anna.app.makeGroup("Hikers", [carl.orvelId]);
  await until(() => carl.app.db.getGroup(groupId));
  const [ownPhrase, phrase] = [await anna.app.recoveryPhrase(), await ben.app.recoveryPhrase()];
  await ben.stop();
  await carl.app.overhear();
  expect(await anna.app.restoreFromPhrase(phrase, true)).toBe(ben.orvelId);
  await expect(anna.app.writeToGroup(groupId, "anybody?")).rejects.toThrow("group_removed");
  await until(() => carl.app.knowsMailboxes(ben.orvelId)); // what a new phone tells by itself
  await anna.app.write(carl.orvelId, "somebody else");
  await reads(carl, ben.orvelId, "somebody else");
  expect(await carl.app.overheard(groupId)).not.toContain(ben.orvelId);

  await anna.app.restoreFromPhrase(ownPhrase, true);
  await anna.app.writeToGroup(groupId, "back");
  await until(async () => (await carl.app.texts(groupId)).join().endsWith(": back"));
});

test("one slip in the words opens no empty account unless the user goes on, or no relay answers", async () => {
  const relays = await startRelays();
  const [lost] = await startPhones(relays, "Anna");
  const phrase = await lost.app.recoveryPhrase();
  await lost.stop();
  // Not the last one: four words mean the same there.
  const slip = phrase.replace(/ \w+ /, (word) => (word === " wolf " ? " zigzag " : " wolf "));
  const anna = await startPhone({ relays });
  expect(await anna.app.restoreFromPhrase(slip)).toBe("");
  expect(await anna.app.identity.identity()).toBeNull();
  expect(await anna.app.restoreFromPhrase(phrase)).toBe(lost.orvelId);
  relays.official.spoil("GET /identity/:id", { status: 404, times: Number.POSITIVE_INFINITY });
  expect(await anna.app.restoreFromPhrase(phrase)).toBe(lost.orvelId); // it is there by now

  for (const isCut of [true, false]) {
    const phone = await startPhone({ relays, isCut });
    expect(await phone.app.restoreFromPhrase(slip, false, !isCut)).toMatch(/^\w{3}-/);
  }
});

test.each([
  ["", false],
  [", also after the phrase alone", true],
])("who has a relay of their own is there again with a backup%s", async (_, hasPhraseFirst) => {
  const relays = await startRelays();
  const { selfHosted } = relays;
  const lost = await startPhone({ relays, name: "Anna", home: selfHosted });
  const ben = await startPhone({ relays, name: "Ben" });
  await befriend(ben, lost); // the other way round no relay leads
  const backup = await lost.app.backUp();
  const phrase = await lost.app.recoveryPhrase();
  await lost.stop();

  const anna = await startPhone({ relays });
  if (hasPhraseFirst) {
    await anna.app.restoreFromPhrase(phrase, false, true); // the official relay doesn't know her
    await anna.isOnline();
  }
  const logins = () => selfHosted.log.filter(({ name }) => name === "auth:response").length;
  const before = logins();
  anna.orvelId = await anna.app.restore(backup);
  expect(await anna.app.homeRelay.getHomeRelay()).toEqual({ onion: selfHosted.onion });
  await until(() => logins() > before);
  await anna.app.write(ben.orvelId, "from my new phone");
  await reads(ben, anna.orvelId, "hello", "hi", "from my new phone");
  await ben.app.write(anna.orvelId, "welcome back");
  await reads(anna, ben.orvelId, "hello", "hi", "from my new phone", "welcome back");
  // Whoever writes for the first time needs the keys of this phone.
  await until(() => selfHosted.log.some(({ name }) => name === "prekeys:upload"));

  await anna.app.homeRelay.setHomeRelay({ relay: null, since: Date.now(), previous: null });
  await anna.app.restore(backup); // she has moved since
  expect(await anna.app.homeRelay.getHomeRelay()).toBeNull();
});

test("in the place of one with a relay of its own, an identity is where its friends write to", async () => {
  const relays = await startRelays();
  const [ben, carl] = await startPhones(relays, "Ben", "Carl");
  await befriend(ben, carl);
  const phrase = await ben.app.recoveryPhrase();
  const backup = await ben.app.backUp();
  await ben.stop();
  for (const restore of [
    (phone: Phone) => phone.app.restoreFromPhrase(phrase, true),
    (phone: Phone) => phone.app.restore(backup, { mayReplace: true }),
  ]) {
    const anna = await startPhone({ relays, name: "Anna", home: relays.selfHosted });
    expect(await restore(anna)).toBe(ben.orvelId);
    expect(await anna.app.homeRelay.getHomeRelaySetting()).toMatchObject({
      relay: null,
      previous: null,
    });
    await anna.stop();
  }
});

test("no second profile gets an identity that the phone has already", async () => {
  const relays = await startRelays();
  const [anna] = await startPhones(relays, "Anna");
  const backup = await anna.app.backUp();
  const phrase = await anna.app.recoveryPhrase();
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  await anna.app.profiles.switchProfile(work.slotId);
  const refusal = "another profile has this identity: Anna";
  await expect(anna.app.restore(backup, { mayReplace: true })).rejects.toThrow(refusal);
  await expect(anna.app.restoreFromPhrase(phrase, true)).rejects.toThrow(refusal);
  expect((await anna.app.identity.identity())?.orvelId).toBe(work.orvelId);
  await anna.app.profiles.switchProfile("self");
  expect(await anna.app.restore(backup)).toBe(anna.orvelId);
});

test("a backup made in the decoy holds the decoy, and none can be restored there", async () => {
  const relays = await startRelays();
  const { onion } = relays.selfHosted;
  const anna = await startPhone({ relays, name: "Anna", home: relays.selfHosted });
  const ben = await startPhone({ relays, name: "Ben" });
  await befriend(ben, anna);
  await anna.app.preferences.set("mutedChats", [ben.orvelId]);
  await anna.app.preferences.set("mutedChatsUntil", { [ben.orvelId]: 0 });
  const real = await anna.app.backUp();
  await anna.app.lock.showDecoy();
  const shown = await anna.app.openBackup(await anna.app.backUp());
  const text = JSON.stringify(shown);
  for (const secret of [anna.orvelId, ben.orvelId, "Anna", "Ben", onion])
    expect(text).not.toContain(secret);
  expect(shown.contacts.length).toBeGreaterThan(2);
  expect((shown.messages as unknown[]).length).toBeGreaterThan(5);
  await expect(anna.app.restore(real)).rejects.toThrow("Incorrect passphrase or corrupted backup");
});

/** As the chat screen shows it. */
const shownIn = async ({ app }: Phone, chatId: string) =>
  (await app.messages.loadNewest(chatId)).map(({ body }) => body);

test("the file after the phrase: chats that are in use by then get their older texts and timers", async () => {
  const [ben, lost] = [await startPhone({ name: "Ben" }), await startPhone({ name: "Anna" })];
  const { orvelId: chatId } = ben;
  await lost.scan(ben);
  const text = { chatId, direction: "out" } as const;
  await lost.app.messages.append({ ...text, id: "old", body: "long ago", createdAt: 1 });
  await lost.app.messages.setChatEphemeralTimer(chatId, 300);
  const [backup, phrase] = [await lost.app.backUp(), await lost.app.recoveryPhrase()];
  await lost.stop();

  const anna = await startPhone();
  await anna.app.restoreFromPhrase(phrase);
  await anna.scan(ben);
  await anna.app.messages.append({ ...text, id: "new", body: "I am back", createdAt: 2 });
  await anna.app.messages.saveDraft(chatId, ""); // as with each text that is sent
  expect(await shownIn(anna, chatId)).toEqual(["I am back"]);
  await anna.app.restore(backup);
  expect(await shownIn(anna, chatId)).toEqual(["long ago", "I am back"]);
  expect(await anna.app.messages.getEphemeralTimer(chatId)).toBe(300);
});

test("a chat that was deleted comes back into the list, and nothing of somebody removed and blocked", async () => {
  const anna = await startPhone({ name: "Anna" });
  const [ben, carl] = [await startPhone({ name: "Ben" }), await startPhone({ name: "Carl" })];
  for (const friend of [ben, carl]) {
    await anna.scan(friend);
    const { orvelId: chatId } = friend;
    const message = { id: chatId, chatId, direction: "out", body: "hello", createdAt: 1 } as const;
    await anna.app.messages.append(message);
  }
  const backup = await anna.app.backUp();
  await anna.app.deleteChat(ben.orvelId);
  await anna.app.contacts.removeContact(carl.orvelId, { block: true });
  await anna.app.restore(backup);
  expect(await anna.app.texts(ben.orvelId)).toEqual(["hello"]);
  expect(await anna.app.contacts.get(ben.orvelId)).toMatchObject({ hidden: false });
  expect(await anna.app.texts(carl.orvelId)).toEqual([]);
  expect(await anna.app.contacts.get(carl.orvelId)).toMatchObject({ hidden: true, blocked: true });
});

test("a backup has everybody, also where the lists couldn't be read when the profile was opened", async () => {
  const [anna, ben] = [await startPhone({ name: "Anna" }), await startPhone({ name: "Ben" })];
  await anna.scan(ben);
  const groupId = await anna.app.makeGroup("Hikers", [ben.orvelId]);
  await anna.app.lock.showDecoy();
  await anna.app.setFault("sqlite.all", "fail");
  await anna.app.lock.showReal();
  await anna.app.setFault("sqlite.all", null);
  const { contacts, groups } = await anna.app.openBackup(await anna.app.backUp());
  expect(contacts).toMatchObject([{ orvelId: ben.orvelId }]);
  expect(groups).toMatchObject([{ id: groupId }]);
});
