import { randomBytes } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { passUntil } from "./byName";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

/** Several profiles on one phone: how they are left, and how they end. */

const HOUR_MS = 3_600_000;
/** Enough for a registration. */
const SETTLE_MS = 700;

/** A second person on Anna's phone, who is the active one then and has got a text from Ben. */
async function addProfile(anna: Phone, ben: Phone, name: string) {
  const { slotId, orvelId } = await anna.app.profiles.createProfile(name, "#3b82f6");
  await anna.app.profiles.switchProfile(slotId);
  await anna.isOnline();
  await anna.scan(ben);
  await ben.scan(anna);
  await ben.app.write(orvelId, `for ${name}`);
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 1);
  return { slotId, orvelId };
}

const isRegistered = async (asked: Phone, orvelId: string): Promise<boolean> =>
  asked.app.contacts.addByOrvelId(orvelId).then(
    () => true,
    () => false,
  );

test("the active primary profile of three is removed, and both others go on", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const work = await addProfile(anna, ben, "Work");
  const family = await addProfile(anna, ben, "Family");
  await anna.app.profiles.switchProfile("self");
  await anna.app.profiles.hydrate();
  const request = { slots: ["self"], forever: false, newPrimary: family.slotId };
  expect(await anna.app.deleteProfiles(request)).toEqual({ ok: true, isLeft: false });

  const list = async () => (await anna.app.profiles.profiles()).map(({ slotId }) => slotId);
  expect(await anna.app.identity.activeSlotId()).toBe(family.slotId);
  expect(await anna.app.identity.slotsList()).toEqual([family.slotId, work.slotId]);
  expect(await list()).toEqual([family.slotId, work.slotId]);
  expect(await anna.app.texts(ben.orvelId)).toEqual(["for Family"]);
  await anna.restart();
  expect(await anna.app.texts(ben.orvelId)).toEqual(["for Family"]);
  await anna.app.profiles.switchProfile(work.slotId);
  expect(Object.keys(await anna.app.messages.previews())).toEqual([ben.orvelId]); // at once
  expect(await anna.app.texts(ben.orvelId)).toEqual(["for Work"]);
  expect(relays.official.log.filter(({ name }) => name.startsWith("DELETE"))).toEqual([]);
});

test("an account that is deleted while messages arrive stays deleted, and the other misses none", async () => {
  const relays = await startRelays();
  const [anna, ben, carl] = await startPhones(relays, "Anna", "Ben", "Carl");
  const work = await addProfile(anna, ben, "Work");
  await anna.app.profiles.switchProfile("self");
  await anna.isOnline();
  await ben.scan(anna);
  await anna.app.profiles.hydrate();
  const sent = ["for Work"];
  let isWriting = true;
  const writing = (async () => {
    while (isWriting) {
      sent.push(`text ${sent.length}`);
      await ben.app.write(anna.orvelId, "to nobody soon").catch(() => {});
      await ben.app.write(work.orvelId, sent.at(-1) ?? "").catch(() => {});
      await pause(30);
    }
  })();
  await until(async () => (await anna.app.texts(ben.orvelId)).length > 2);
  const { slotId } = await anna.app.profiles.createProfile("Family", "#3b82f6");
  await anna.app.secureStore.setItem(`orvel.homeRelay.${slotId}`, "{");
  const request = { slots: ["self", slotId], forever: true, newPrimary: null };
  expect(await anna.app.deleteProfiles(request)).toMatchObject({ failed: [{ slotId }] });
  await anna.background();
  await anna.foreground();
  await pause(SETTLE_MS);
  expect(await isRegistered(carl, anna.orvelId)).toBe(false); // the user is still asked what to do
  await anna.app.secureStore.deleteItem(`orvel.homeRelay.${slotId}`);
  expect(await anna.app.deleteProfiles(request)).toEqual({ ok: true, isLeft: false });
  await anna.app.resumeRelay();
  await anna.isOnline();
  isWriting = false;
  await writing;
  await until(async () => (await anna.app.texts(ben.orvelId)).length >= sent.length);
  expect((await anna.app.texts(ben.orvelId)).sort()).toEqual(sent.sort());

  await anna.background();
  await relays.jump(HOUR_MS);
  await anna.foreground();
  await anna.restart();
  await anna.isOnline();
  expect(await isRegistered(carl, anna.orvelId)).toBe(false);
  expect(await isRegistered(carl, work.orvelId)).toBe(true);
});

/** Everything on a phone in which the name of a profile can stand. */
const traces = (phone: Phone, name: string): string[] => [
  ...readdirSync(phone.folder, { recursive: true, encoding: "utf8" }).filter((file) =>
    file.includes(name),
  ),
  ...Object.entries(JSON.parse(readFileSync(join(phone.folder, "secure-store.json"), "utf8")))
    .filter((entry) => entry.join().includes(name))
    .map(([item]) => item),
];

const mediaFiles = (phone: Phone): string[] =>
  readdirSync(join(phone.folder, "documents/media"), { encoding: "utf8" });

test("a phone that dies during a deletion has the profile whole, or nothing of it", async () => {
  const relays = await startRelays();
  const ben = await startPhone({ relays, name: "Ben" });
  const anna = await startPhone({ relays, name: "Anna", hasSlowStorage: true });
  const picture = `${await anna.app.files.cacheDirectory()}picked.jpg`;
  const outcomes = new Set<string>();
  for (const moment of [0, 60, 150, 300, 700, 3_000]) {
    const { slotId } = await addProfile(anna, ben, "Work");
    await anna.app.files.writeBytes(picture, randomBytes(1000));
    await anna.app.identity.updateProfile("Work", "#3b82f6", picture);
    await anna.app.sendFiles(ben.orvelId, [{ uri: picture, type: "image/jpeg" }]);
    expect(mediaFiles(anna)).not.toEqual([]);
    await anna.app.profiles.hydrate();
    const request = { slots: [slotId], forever: false, newPrimary: null };
    const deleting = anna.app.deleteProfiles(request).catch(() => {});
    await until(async () => (await anna.app.identity.activeSlotId()) === "self");
    await pause(moment);
    await anna.kill();
    await deleting;

    await anna.start();
    expect(await anna.app.identity.activeSlotId()).toBe("self");
    if ((await anna.app.identity.slotsList()).includes(slotId)) {
      outcomes.add("whole");
      await anna.app.profiles.hydrate();
      await anna.app.profiles.switchProfile(slotId);
      expect(await anna.app.texts(ben.orvelId)).toHaveLength(2);
      const photo = (await anna.app.identity.avatarImage()) ?? "";
      expect(await anna.app.files.info(photo)).toMatchObject({ size: 1000 });
      expect((await anna.app.openMedia(ben.orvelId))[0]).toHaveLength(1000);
      await anna.app.deleteProfiles(request);
    } else outcomes.add("gone");
    await until(() => traces(anna, slotId).length === 0);
    await passUntil(relays, () => mediaFiles(anna).length === 0); // a minute, if nobody knew for sure
  }
  expect([...outcomes].sort()).toEqual(["gone", "whole"]);
});

test("a profile that doesn't open isn't switched to, and notifications go with theirs", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const work = await addProfile(anna, ben, "Work");
  const home = await addProfile(anna, ben, "Home");
  await anna.app.profiles.switchProfile("self");
  await anna.isOnline();
  await anna.scan(ben);
  await ben.scan(anna);
  const file = join(anna.folder, `documents/SQLite/corvane_${work.slotId}.db`);
  writeFileSync(file, randomBytes(8192));

  await ben.app.write(anna.orvelId, "before");
  await until(() => anna.tray.items.length > 0);
  await expect(anna.app.profiles.switchProfile(work.slotId)).rejects.toThrow("database");
  expect(anna.tray.items).not.toEqual([]);
  expect(await anna.app.identity.status()).toBe("ready");
  await ben.app.write(anna.orvelId, "after");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 2);
  await anna.restart();
  expect((await anna.app.identity.identity())?.orvelId).toBe(anna.orvelId);
  expect(await anna.app.texts(ben.orvelId)).toEqual(["before", "after"]);

  await anna.app.profiles.switchProfile(home.slotId);
  expect(anna.tray.items).toEqual([]);
});
