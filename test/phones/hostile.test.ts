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

test("a stranger's pictures are fetched when somebody looks at them, and not before", async () => {
  const relays = await startRelays();
  const [ben, eve] = await startPhones(relays, "Ben", "Eve");
  await eve.app.contacts.addByOrvelId(ben.orvelId);
  const uri = `${await eve.app.files.documentDirectory()}picture.jpg`;
  await eve.app.files.writeBytes(uri, randomBytes(1000));
  const sendPicture = async (count: number) => {
    await eve.app.sendFiles(ben.orvelId, [{ uri, type: "image/jpeg" }]);
    await until(async () => (await ben.app.texts(eve.orvelId)).length === count);
  };
  const downloads = () =>
    relays.official.log.filter(({ name }) => name === "GET /blob/download/:id").length;

  await sendPicture(1);
  await pause(200);
  expect(downloads()).toBe(0);
  expect(await ben.app.openMedia(eve.orvelId)).toHaveLength(1);
  expect(downloads()).toBe(1);
  await ben.app.contacts.acceptContact(eve.orvelId);
  await sendPicture(2);
  await until(() => downloads() === 2);
});
