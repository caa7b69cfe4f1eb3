import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

const seesTexts = (phone: Phone, peer: Phone, ...texts: string[]) =>
  until(async () => {
    expect(await phone.app.texts(peer.orvelId)).toEqual(texts);
    return true;
  });

async function greet(anna: Phone, ben: Phone): Promise<void> {
  await anna.scan(ben);
  await anna.app.write(ben.orvelId, "hello");
  await seesTexts(ben, anna, "hello");
  await ben.app.contacts.acceptContact(anna.orvelId);
  await ben.app.write(anna.orvelId, "hi");
  await seesTexts(anna, ben, "hello", "hi");
}

test.each(["official", "selfHosted"] as const)(
  "who was removed and writes again is a request, and gets an answer: %s relay",
  async (home) => {
    const relays = await startRelays();
    const anna = await startPhone({ relays, name: "Anna" });
    const ben = await startPhone({ relays, name: "Ben", home: relays[home] });
    await greet(anna, ben);
    await anna.app.contacts.setNickname(ben.orvelId, "Benny");
    await anna.app.contacts.removeContact(ben.orvelId);
    await anna.restart();

    // What his phone sends by itself brings nobody back.
    await ben.app.openChat(anna.orvelId);
    await ben.app.identity.updateStatus("on holiday");
    await ben.app.write(anna.orvelId, "are you angry?");
    await seesTexts(anna, ben, "are you angry?");
    expect(await anna.app.contacts.get(ben.orvelId)).toMatchObject({
      name: "Ben",
      nickname: null,
      pending: true,
      verified: false,
    });
    await anna.app.write(ben.orvelId, "not at all");
    await seesTexts(ben, anna, "hello", "hi", "are you angry?", "not at all");
  },
);

test("who was removed is in no list until it writes, and can be added anew", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await greet(anna, ben);
  await anna.app.contacts.removeContact(ben.orvelId);
  const handled = () =>
    relays.official.log.filter(({ name }) => name === "envelope:ack" || name === "mailbox:ack");
  const before = handled().length;
  await ben.app.identity.updateStatus("on holiday");
  await until(() => handled().length > before);
  expect(await anna.app.contacts.contacts()).toEqual([]);
  expect(await anna.app.db.loadContacts()).toEqual([]);

  await anna.app.contacts.addByOrvelId(ben.orvelId);
  await ben.app.write(anna.orvelId, "one");
  await seesTexts(anna, ben, "one");
  await anna.app.write(ben.orvelId, "two");
  await seesTexts(ben, anna, "hello", "hi", "one", "two");
});

test("who was removed and invites to a group is a request, in whose chat the invitation stands", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await greet(anna, ben);
  await anna.app.preferences.set("requireGroupApproval", true);
  await anna.app.contacts.removeContact(ben.orvelId);
  const groupId = await ben.app.makeGroup("Hikers", [anna.orvelId]);
  await seesTexts(anna, ben, `[group_invite:${groupId}]`);
  expect(await anna.app.contacts.get(ben.orvelId)).toMatchObject({ name: "Ben", pending: true });
});
