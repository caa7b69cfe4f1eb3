import { randomBytes } from "node:crypto";
import { cpSync, renameSync, rmSync } from "node:fs";
import { expect, test } from "vitest";
import type { BackupEnvelope } from "@/crypto/backup";
import { passUntil } from "./byName";
import { type Phone, startPhone } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

test("people on different relays exchange texts and pictures", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  await anna.scan(ben);

  const picture = randomBytes(100_000);
  for (const [from, to] of [
    [anna, ben],
    [ben, anna],
    [anna, ben],
  ] as const) {
    const before = (await to.app.texts(from.orvelId)).length;
    await from.app.write(to.orvelId, "look");
    const uri = `${await from.app.files.documentDirectory()}picture.jpg`;
    await from.app.files.writeBytes(uri, picture);
    await from.app.sendFiles(to.orvelId, [{ uri, type: "image/jpeg" }]);
    await until(async () => (await to.app.texts(from.orvelId)).length === before + 2);
    const opened = await to.app.openMedia(from.orvelId);
    expect(picture.equals(opened.at(-1) ?? picture.subarray(1))).toBe(true);
  }
  expect(await ben.app.texts(anna.orvelId)).toEqual(await anna.app.texts(ben.orvelId));
});

test("two who scan each other's codes on different relays can both write", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  await anna.scan(ben);
  await ben.scan(anna);
  await until(async () => (await ben.app.contacts.get(anna.orvelId))?.signingPublicKeyB64);
  await anna.app.write(ben.orvelId, "one");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  await ben.app.write(anna.orvelId, "two");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 2);
});

test("a text from an own relay leaves once its recipient on the official one has written", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna", home: relays.selfHosted });
  const ben = await startPhone({ relays, name: "Ben" });
  const contact = await anna.app.contacts.addByOrvelId(ben.orvelId);
  expect(await anna.app.hasToWriteFirst(contact)).toBe(true);
  await anna.app.write(ben.orvelId, "one").catch(() => {});
  expect(await ben.app.hasToWriteFirst({ ...contact, orvelId: anna.orvelId })).toBe(false);

  await ben.scan(anna);
  await ben.app.write(anna.orvelId, "two");
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("two"));
  expect(await anna.app.hasToWriteFirst(contact)).toBe(false);
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("one"));
});

test("a phone that comes back from a backup is understood again, from relay to relay", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  await anna.scan(ben);
  const talk = async (text: string) => {
    for (const [from, to] of [
      [anna, ben],
      [ben, anna],
    ] as const) {
      await from.app.write(to.orvelId, text);
      await until(async () => (await to.app.texts(from.orvelId)).includes(text));
    }
  };
  await talk("one");
  // The lower Orvel ID doesn't open broken sessions anew: it has to tell the other one.
  const [restored, peer] = anna.orvelId < ben.orvelId ? [anna, ben] : [ben, anna];
  await restored.stop();
  const backup = `${restored.folder}-backup`;
  cpSync(restored.folder, backup, { recursive: true });
  await restored.start();
  await talk("two");
  await talk("three");
  await restored.stop();
  rmSync(restored.folder, { recursive: true });
  renameSync(backup, restored.folder);
  await relays.jump(40_000);
  await restored.start();

  await until(async () => {
    await peer.app.write(restored.orvelId, "hello?");
    return (await restored.app.texts(peer.orvelId)).includes("hello?");
  });
  await talk("four");
});

const hearingOn = (relays: Relays) => async (to: Phone, from: Phone, text: string) => {
  await from.app.write(to.orvelId, text);
  await passUntil(relays, async () => (await to.app.texts(from.orvelId)).includes(text));
};

async function startFriends() {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  const hears = hearingOn(relays);
  await anna.scan(ben);
  await hears(ben, anna, "hello");
  await ben.app.contacts.acceptContact(anna.orvelId);
  await hears(anna, ben, "hi");
  return { relays, anna, ben, hears };
}

test("people on different relays hear each other again, though both restore backups on new phones", async () => {
  const { relays, anna, ben, hears } = await startFriends();
  const backups = new Map([
    [anna, await anna.app.backUp()],
    [ben, await ben.app.backUp()],
  ]);
  const replace = async (phone: Phone, isWaiting = true) => {
    await phone.stop();
    phone.changeStorage();
    await phone.start();
    const relay = phone === ben ? { onion: relays.selfHosted.onion } : null;
    await phone.app.homeRelay.setHomeRelay({ relay, since: Date.now(), previous: null });
    await phone.app.restore(backups.get(phone) as BackupEnvelope);
    if (isWaiting) await phone.isOnline();
  };

  await replace(ben);
  await hears(anna, ben, "I have a new phone");
  await replace(anna); // neither has a mailbox of the other's present phone
  await anna.scan(ben);
  await hears(ben, anna, "so have I");
  await replace(ben);
  await anna.scan(ben);
  await hears(ben, anna, "again?");
  await hears(anna, ben, "again");

  for (const relay of relays.all) relay.spoil("prekeys:upload", { delayMs: 3000 });
  await replace(anna, false);
  await replace(ben, false);
  await anna.scan(ben); // the relays still have the prekeys of the lost phones
  await hears(anna, ben, "too early?");
  await hears(ben, anna, "no");
});

test("whose storage went back to a copy is understood by a friend's new phone once its code is read", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  const ben = await startPhone({ relays, name: "Ben", home: relays.selfHosted });
  const hears = hearingOn(relays);
  await anna.scan(ben);
  await hears(ben, anna, "hello");
  await hears(anna, ben, "hi");
  const backup = await anna.app.backUp();
  await ben.stop();
  const copy = ben.copyStorage();
  await ben.start();
  await anna.stop();
  anna.changeStorage();
  await anna.start();
  await anna.app.restore(backup);
  await hears(ben, anna, "I have a new phone");
  await hears(anna, ben, "congratulations");
  await ben.stop();
  ben.changeStorage(copy);
  await ben.start();
  await anna.scan(ben);
  await hears(anna, ben, "mine is broken");
  await hears(ben, anna, "what a pity");
});

test("whose storage went back to before a new phone's first login is heard once their code is read", async () => {
  const { relays, anna, ben, hears } = await startFriends();
  const backups = [await anna.app.backUp(), await ben.app.backUp()] as const;
  for (const phone of [anna, ben]) {
    await phone.stop();
    phone.changeStorage();
  }
  await anna.start();
  await anna.app.restore(backups[0]);
  await ben.cut();
  await ben.start();
  const relay = { onion: relays.selfHosted.onion };
  await ben.app.homeRelay.setHomeRelay({ relay, since: Date.now(), previous: null });
  await ben.app.restore(backups[1]);
  await ben.app.ownCode();
  await ben.stop();
  const copy = ben.copyStorage();
  await ben.restore();
  await ben.start();
  await anna.scan(ben);
  await hears(ben, anna, "I have a new phone");
  await hears(anna, ben, "so have I");
  await ben.stop();
  ben.changeStorage(copy);
  await ben.start();
  await anna.scan(ben);
  await hears(ben, anna, "do you hear me?");
  await hears(anna, ben, "yes");
});
