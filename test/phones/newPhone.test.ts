import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const DAY_MS = 86_400_000;

const seesTexts = (phone: Phone, peer: Phone, ...texts: string[]) =>
  until(async () => {
    expect(await phone.app.texts(peer.orvelId)).toEqual(texts);
    return true;
  });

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

test("an owner who restores an older backup hears of members added since", async () => {
  const relays = await startRelays();
  const [lost, ben, carl] = await startPhones(relays, "Anna", "Ben", "Carl");
  for (const peer of [ben, carl]) await lost.scan(peer);
  const groupId = await lost.app.makeGroup("Hikers", [ben.orvelId]);
  await until(() => ben.app.db.getGroup(groupId));
  const backup = await lost.app.backUp();
  await lost.app.groups.addMember(groupId, carl.orvelId);
  for (const { app } of [ben, carl]) {
    await until(async () => (await app.db.getGroup(groupId))?.members.length === 3);
  }
  await lost.stop();

  const anna = await startPhone({ relays });
  anna.orvelId = await anna.app.restore(backup);
  await anna.isOnline();
  await anna.app.write(carl.orvelId, "I am back");
  await seesTexts(carl, anna, "I am back"); // he knows the new phone
  await carl.app.writeToGroup(groupId, "am I in?");
  await until(async () => (await anna.app.texts(groupId)).includes("Carl: am I in?"));
  await anna.app.writeToGroup(groupId, "you are");
  for (const { app } of [ben, carl]) {
    await until(async () => (await app.texts(groupId)).includes("Anna: you are"));
  }
});
