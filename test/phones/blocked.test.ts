import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { passUntil } from "./byName";
import { type Phone, startPhone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const UPLOAD = "POST /blob/upload";
const MINUTE_MS = 60_000;

/** What the user does before she blocks Ben, and after it. Gives the phone that she has then. */
interface Deed {
  before?(anna: Phone, ben: Phone, relays: Relays): Promise<unknown>;
  after(anna: Phone, ben: Phone, relays: Relays): Promise<Phone>;
}

/** It hangs at the relay. */
async function beginToSendPhoto({ app }: Phone, ben: Phone, { official }: Relays): Promise<void> {
  const uri = `${await app.files.documentDirectory()}picked/a.jpg`;
  await app.files.writeBytes(uri, randomBytes(50_000));
  official.spoil(UPLOAD, { delayMs: 10 * MINUTE_MS });
  app.sendFiles(ben.orvelId, [{ uri, type: "image/jpeg" }]).catch(() => {});
  await until(() => official.log.some(({ name }) => name === UPLOAD));
}

const hasFailed = ({ app }: Phone, ben: Phone) =>
  until(async () => {
    const messages = await app.db.loadMessagesByChat(ben.orvelId);
    return messages.at(-1)?.deliveryStatus === "failed";
  });

const DEEDS: Record<string, Deed> = {
  "she does nothing else": { after: async (anna) => anna },
  "an old text is deleted for everyone": {
    after: async (anna, ben) => {
      await anna.app.sendDeleteForEveryone(ben.orvelId, "old");
      return anna;
    },
  },
  "his chat is opened": {
    after: async (anna, ben) => {
      await anna.app.preferences.set("readReceipts", true);
      await anna.app.openChat(ben.orvelId);
      return anna;
    },
  },
  "a photo was uploading": {
    before: beginToSendPhoto,
    after: async (anna, ben, relays) => {
      relays.official.spoil(UPLOAD, {});
      await relays.jump(MINUTE_MS);
      await hasFailed(anna, ben);
      await expect(anna.app.retryFailed(ben.orvelId)).rejects.toThrow("contact_blocked");
      return anna;
    },
  },
  "a photo was uploading, and the app starts anew": {
    before: beginToSendPhoto,
    after: async (anna, ben, relays) => {
      relays.official.spoil(UPLOAD, {});
      await anna.kill();
      await anna.start();
      await hasFailed(anna, ben);
      return anna;
    },
  },
  "she writes in a group that both are in, and calls there": {
    before: async (anna, ben) => {
      const groupId = await anna.app.makeGroup("Hikers", [ben.orvelId]);
      await until(() => ben.app.db.getGroup(groupId));
    },
    after: async (anna, ben) => {
      const [groupId = ""] = (await anna.app.db.loadGroups()).map(({ id }) => id);
      await anna.app.writeToGroup(groupId, "hello all");
      await anna.app.startGroupCall(groupId);
      await until(async () => (await ben.app.texts(groupId)).includes("Anna: hello all"));
      await until(async () => (await ben.app.activeCalls.calls())[groupId]);
      return anna;
    },
  },
  "she has a new phone, with a backup": {
    after: async (anna, _, relays) => {
      const backup = await anna.app.backUp();
      await anna.stop();
      const phone = await startPhone({ relays });
      phone.orvelId = await phone.app.restore(backup);
      await phone.isOnline();
      await phone.hasMailbox();
      return phone;
    },
  },
};

test.each(Object.entries(DEEDS))(
  "who is blocked hears nothing new, neither a name nor a text: %s",
  async (what, { before, after }) => {
    const relays = await startRelays();
    const [first, ben] = await startPhones(relays, "Anna", "Ben");
    await first.scan(ben);
    await ben.scan(first);
    await first.app.write(ben.orvelId, "an old text", undefined, "old");
    await until(async () => (await ben.app.texts(first.orvelId)).length === 1);
    const asked = await ben.app.write(first.orvelId, "where do you live?");
    await until(async () => (await first.app.texts(ben.orvelId)).length === 2);
    await before?.(first, ben, relays);
    await first.app.contacts.setBlocked(ben.orvelId, true);
    await first.app.identity.updateProfile("Anna Neu", "#3b82f6");
    await first.app.identity.updateStatus("moved to Berlin");

    const anna = await after(first, ben, relays);
    await anna.isOnline();
    await until(async () => (await anna.app.db.countOutboxJobs()) === 0);
    await anna.app.sendPayload(ben.orvelId, { type: "direct_msg", text: "the end" });
    await until(async () => (await ben.app.texts(anna.orvelId)).includes("the end"));
    const { name, status } = (await ben.app.contacts.get(anna.orvelId)) ?? {};
    expect({ name, status: status || null }).toEqual({ name: "Anna", status: null });
    const old = what.includes("deleted") ? "" : "an old text";
    expect(await ben.app.texts(anna.orvelId)).toEqual([old, "where do you live?", "the end"]);
    expect((await ben.app.db.getMessage(asked))?.deliveryStatus).not.toBe("read");
  },
);

test("what somebody wrote while blocked comes to no later phone either", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  const groupId = await ben.app.makeGroup("Hikers", [anna.orvelId]);
  await until(() => anna.app.db.getGroup(groupId));
  const write = async (text: string) => {
    await ben.app.write(anna.orvelId, text);
    await ben.app.writeToGroup(groupId, text);
    await until(async () => (await ben.app.db.countOutboxJobs()) === 0);
  };
  const read = async ({ app }: Phone) => [
    ...(await app.texts(ben.orvelId)),
    ...(await app.texts(groupId)).slice(1),
  ];
  const texts = (...all: string[]) => [...all, ...all.map((text) => `Ben: ${text}`)];
  const hasText = (phone: Phone, text: string) => async () =>
    (await read(phone)).filter((one) => one.endsWith(text)).length === 2;
  await write("one");
  await until(hasText(anna, "one"));
  await anna.app.contacts.setBlocked(ben.orvelId, true);
  await write("two");
  await relays.jump(20_000);
  await anna.app.contacts.setBlocked(ben.orvelId, false);
  await relays.jump(20_000);
  await write("three");
  await until(hasText(anna, "three"));
  expect(await read(anna)).toEqual(texts("one", "three"));

  const backup = await anna.app.backUp();
  await anna.stop();
  await write("four");
  const phone = await startPhone({ relays });
  phone.orvelId = await phone.app.restore(backup);
  await passUntil(relays, hasText(phone, "four"));
  expect(await read(phone)).toEqual(texts("one", "three", "four"));
});

test.each([
  ["before she blocked him by mistake comes after it", false],
  ["while he was blocked doesn't", true],
])("what she couldn't read %s", async (_, isBlocked) => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  const groupId = await ben.app.makeGroup("Hikers", [anna.orvelId]); // or nothing of him is read meanwhile
  await until(() => anna.app.db.getGroup(groupId));
  await ben.app.write(anna.orvelId, "one");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 1);
  const { setBlocked } = anna.app.contacts;
  if (isBlocked) await setBlocked(ben.orvelId, true);
  await anna.cut();
  await anna.app.db.deleteAllSessions(ben.orvelId);
  await ben.app.write(anna.orvelId, "two");
  await until(async () => (await ben.app.db.countOutboxJobs()) === 0);
  await ben.cut();
  await anna.restore();
  await until(() => anna.app.db.loadRatchetSession(ben.orvelId)); // to ask for it
  await setBlocked(ben.orvelId, true);
  await setBlocked(ben.orvelId, false);
  await relays.jump(20_000);
  await ben.restore();
  await ben.app.write(anna.orvelId, "three").catch(() => {});
  await passUntil(relays, async () => (await anna.app.texts(ben.orvelId)).includes("three"));
  const two = isBlocked ? [] : ["two"];
  expect(await anna.app.texts(ben.orvelId)).toEqual(["one", ...two, "three"]);
});
