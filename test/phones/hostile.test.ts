import { randomBytes } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { createClient } from "../../relay/testClient";
import { startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

test("only accepted contacts learn the mailboxes, where mail can also be deleted", async () => {
  const relays = await startRelays();
  const [ben, eve] = await startPhones(relays, "Ben", "Eve");
  await eve.app.contacts.addByOrvelId(ben.orvelId);
  await eve.app.write(ben.orvelId, "who are you?");
  const nameOfBen = async () => (await eve.app.contacts.get(ben.orvelId))?.name;
  await until(async () => (await nameOfBen()) === "Ben"); // he has answered by himself
  expect(await eve.app.mailbox.getContactMailboxRoot(ben.orvelId)).toBeNull();
  await ben.app.contacts.acceptContact(eve.orvelId);
  await until(() => eve.app.mailbox.getContactMailboxRoot(ben.orvelId));
});

test("nobody becomes a contact because the relay says that they have written", async () => {
  const relays = await startRelays();
  const [ben] = await startPhones(relays, "Ben");
  const eve = createClient(relays.official);
  await eve.register();
  const socket = await eve.login();
  const [nonce, ciphertext] = [24, 99].map((length) => randomBytes(length).toString("base64"));
  socket.emit("envelope", { id: "nothing", to: ben.orvelId, nonce, ciphertext });
  await until(() => relays.official.log.some(({ name }) => name === "GET /identity/:id"));
  await pause(200);
  socket.disconnect();
  expect(await ben.app.contacts.contacts()).toEqual([]);
});

test("a relay that lies about a signing key once keeps no message back for good", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  relays.official.lieAbout(ben.orvelId, { signingPublicKey: randomBytes(32).toString("base64") });
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  relays.official.lieAbout(ben.orvelId, {});

  await ben.app.contacts.addByOrvelId(anna.orvelId);
  await ben.app.write(anna.orvelId, "one");
  const tokenOfAnna = () => ben.app.secureStore.getItem(`orvel.deliveryToken.peer.${anna.orvelId}`);
  await until(tokenOfAnna); // from now on he seals and signs
  await ben.app.write(anna.orvelId, "two");
  await anna.app.contacts.checkKey(ben.orvelId);
  await ben.app.write(anna.orvelId, "three");
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("three"));
  await anna.restart(); // the relay sends again what was left
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 3);
});

test.each([
  ["pictures", false],
  ["pictures in a group of the stranger's", true],
])(
  "a stranger's %s are fetched when somebody looks at them, and not before",
  async (_, isGroup) => {
    const relays = await startRelays();
    const [ben, eve] = await startPhones(relays, "Ben", "Eve");
    await eve.app.contacts.addByOrvelId(ben.orvelId);
    const uri = `${await eve.app.files.documentDirectory()}picture.jpg`;
    await eve.app.files.writeBytes(uri, randomBytes(1000));
    const groupId = isGroup && (await eve.app.makeGroup("Party", [ben.orvelId]));
    const chatId = groupId || eve.orvelId;
    const sendPicture = async (count: number) => {
      await eve.app.sendFiles(groupId || ben.orvelId, [{ uri, type: "image/jpeg" }]);
      const pictures = async () =>
        (await ben.app.db.loadMessagesByChat(chatId)).flatMap((one) => one.attachments ?? []);
      await until(async () => (await pictures()).length === count);
    };
    const downloads = () =>
      relays.official.log.filter(({ name }) => name === "GET /blob/download/:id").length;

    await sendPicture(1);
    await pause(200);
    expect(downloads()).toBe(0);
    expect(await ben.app.openMedia(chatId)).toHaveLength(1);
    expect(downloads()).toBe(1);
    await ben.app.contacts.acceptContact(eve.orvelId);
    await sendPicture(2);
    await until(() => downloads() === 2);
  },
);

test("whatever a peer's payload holds, it changes nothing outside its own chat", async () => {
  const relays = await startRelays();
  const [anna, ben, eve] = await startPhones(relays, "Anna", "Ben", "Eve");
  await anna.app.contacts.addByOrvelId(ben.orvelId);
  const annas = await anna.app.write(ben.orvelId, "from Anna");
  await ben.app.isNewest(anna.orvelId, "from Anna");
  const bens = await ben.app.write(anna.orvelId, "from Ben");
  await anna.app.isNewest(ben.orvelId, "from Ben");
  await eve.app.contacts.addByOrvelId(ben.orvelId);
  await eve.app.write(ben.orvelId, "first");
  await ben.app.isNewest(eve.orvelId, "first");
  await ben.app.contacts.acceptContact(eve.orvelId);
  const stateOfOthers = async () => ({
    chat: await ben.app.db.loadMessagesByChat(anna.orvelId),
    contact: await ben.app.contacts.get(anna.orvelId),
    root: await ben.app.mailbox.getContactMailboxRoot(anna.orvelId),
    own: [await ben.app.identity.displayName(), await ben.app.identity.avatarColor()],
    chats: Object.keys(await ben.app.db.loadChatPreviews()).sort(),
  });
  await until(async () => (await ben.app.db.getMessage(bens))?.deliveryStatus === "delivered");
  const before = await stateOfOthers();

  const texts: unknown[] = [null, 5, {}, ["x"], "{}", "[", JSON.stringify([annas, bens, 7, null])];
  const types = [
    ...["direct_msg", "location", "view_once", "typing", "read_receipt", "msg_delete"],
    ...["sender_key_dist", "call_signal", "profile_update", "group_msg", "self_copy"],
    ...["__proto__", "constructor"],
  ];
  const payloads = [
    ...types.flatMap((type) => texts.map((text) => ({ type, text }))),
    ...[annas, bens].flatMap((text) => [
      { type: "msg_delete", text },
      { type: "msg_delete", text, groupId: anna.orvelId },
      { type: "direct_msg", text: "reply", replyToId: text, expiresAt: "soon", senderName: {} },
    ]),
    { type: {}, text: "typeless", expiresAt: -1, senderImage: 7, senderColor: [] },
    { type: "profile_update", mailboxRelay: {}, mailboxRoot: "x", deliveryToken: 3, caps: "all" },
    { type: "profile_update", mailboxRelay: "../../x", mailboxRoot: annas, caps: [null, {}] },
    { type: "direct_msg", text: "[image:file:///data/user/0/secret.db]" },
    { type: "direct_msg", text: "[file:../../../x:blob:id:key:nonce]" },
    { type: "direct_msg", text: `[audio:1s:[image:${"[multi:".repeat(1000)}]` },
    { type: "direct_msg", text: "\u202e".repeat(1000) },
    { type: "direct_msg", text: "x".repeat(500_000) },
  ];
  for (const payload of payloads) {
    await eve.app.sendPayload(ben.orvelId, JSON.stringify(payload)).catch(() => {});
  }
  for (const id of [annas, bens, "../../x", ""]) {
    await eve.app.sendPayload(ben.orvelId, "under a stolen id", id).catch(() => {});
  }
  await until(async () => {
    await eve.app.write(ben.orvelId, "last");
    return (await ben.app.texts(eve.orvelId)).includes("last");
  });
  expect(await ben.app.texts(eve.orvelId)).toContain("[image:file:///data/user/0/secret.db]");
  expect(await stateOfOthers()).toEqual(before);
  await ben.restart();
  expect(await stateOfOthers()).toEqual(before);
});
