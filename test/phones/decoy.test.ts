import { createHash } from "node:crypto";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

test("behind the duress PIN there is another phone, and the real one goes on after it", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  await anna.scan(ben);
  await anna.app.write(ben.orvelId, "before");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);

  const sending = anna.app.write(ben.orvelId, "on its way").catch(() => {});
  await anna.app.setDuress(true);
  await sending;
  const decoy = (await anna.app.identity.identity())?.orvelId;
  const [contact] = await anna.app.contacts.contacts();
  expect(decoy).not.toBe(anna.orvelId);
  expect(await anna.app.contacts.get(ben.orvelId)).toBeUndefined();
  expect(Object.keys(await anna.app.messages.previews())).toHaveLength(5);
  await anna.app.write(contact?.orvelId ?? "", "to nobody");
  await ben.app.write(anna.orvelId, "meanwhile");
  await expect(anna.app.texts(ben.orvelId)).rejects.toThrow("not available");

  const requests = relays.official.log.length;
  await anna.app.setDuress(false);
  await until(async () => (await anna.app.texts(ben.orvelId)).includes("meanwhile"));
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("on its way"));
  expect(await ben.app.texts(anna.orvelId)).toEqual(["before", "on its way", "meanwhile"]);
  expect((await anna.app.identity.identity())?.orvelId).toBe(anna.orvelId);
  expect(JSON.stringify(relays.official.log.slice(requests))).not.toContain(decoy);

  await anna.app.setDuress(true);
  await anna.app.identity.reset(); // a wipe goes on
  await anna.generate("Somebody else");
  expect(await anna.app.db.loadContacts()).toEqual([]);
});

const DECOY_ITEM = "orvel.duress.decoy.v1";

const itemsOf = (folder: string): Record<string, string> =>
  JSON.parse(readFileSync(join(folder, "secure-store.json"), "utf8"));

/** All that lies on a phone, but for the decoy's own item. */
function storageOf(folder: string): Record<string, unknown> {
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((name) => statSync(join(folder, name)).isFile())
    .map((name) => [name, readFileSync(join(folder, name))] as const);
  const hashes = files
    .filter(([name]) => name !== "secure-store.json")
    .map(([name, bytes]) => [name, createHash("sha256").update(bytes).digest("hex")]);
  const { [DECOY_ITEM]: _, ...items } = itemsOf(folder);
  return { ...items, ...Object.fromEntries(hashes) };
}

test("what is done with lists, searches, timers and the identity in the decoy leaves no trace", async () => {
  const [anna, ben] = await startPhones(await startRelays(), "Anna", "Ben");
  const { app } = anna;
  await anna.scan(ben);
  await app.write(ben.orvelId, "a secret place");
  await app.messages.setChatEphemeralTimer(ben.orvelId, 3600);
  await app.distribution.create("Sources", [ben.orvelId]);
  await app.recentSearches.change(() => ["secret"]);
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  await anna.cut(); // what a connection notes is another matter

  await app.lock.showDecoy();
  const before = storageOf(anna.folder);
  expect(await app.distribution.lists()).toEqual([]);
  expect(await app.recentSearches.read()).toEqual([]);
  expect(await app.messages.search("secret")).toEqual([]);
  const [contact] = await app.contacts.contacts();
  const decoyId = contact?.orvelId ?? "";
  await app.distribution.create("Chess", [decoyId]);
  await app.recentSearches.change((recents) => ["chess", ...recents]);
  await app.messages.setChatEphemeralTimer(decoyId, 30);
  expect(await app.broadcast([decoyId, ben.orvelId], "to nobody")).toBe(1);
  expect(await app.messages.search("to nobody")).toHaveLength(1);

  await app.identity.updateProfile("Somebody", "#3b82f6");
  await app.identity.updateStatus("at the chess club");
  const deletion = { slots: ["self"], forever: true, newPrimary: null };
  await expect(app.deleteProfiles(deletion)).rejects.toThrow();
  const identity = await app.identity.identity();
  if (!identity) throw new Error("the decoy is gone");
  await app.getOrCreateDID(identity.orvelId, identity.signingPublicKey);
  expect(storageOf(anna.folder)).toEqual(before);

  await app.lock.showReal();
  await until(async () => (await app.messages.getEphemeralTimer(ben.orvelId)) === 3600);
  await app.distribution.hydrate();
  expect(await app.distribution.lists()).toMatchObject([{ name: "Sources" }]);
  expect(await app.recentSearches.read()).toEqual(["secret"]);
});

test("changes made in the decoy last, and never reach the real profile", async () => {
  const [anna, ben] = await startPhones(await startRelays(), "Anna", "Ben");
  const { app } = anna;
  await anna.scan(ben);
  const group = await app.makeGroup("Sources", [ben.orvelId]);
  await app.lock.showDecoy();
  const [marco, lucia, sofia] = (await app.contacts.contacts()).map(({ orvelId }) => orvelId);
  if (!marco || !lucia || !sofia) throw new Error("the decoy knows nobody");
  const chess = await app.makeGroup("Chess", [lucia]);
  await app.messages.clearChat(marco);
  await app.contacts.forgetContact(marco);
  await app.contacts.setNickname(lucia, "Lu");
  await app.messages.clearChat(sofia);
  await app.preferences.set("themeDark", false);

  const look = async () => ({
    contacts: await app.contacts.contacts(),
    groups: await app.groups.groups(),
    chats: await app.messages.previews(),
    isDark: await app.preferences.themeDark(),
  });
  const before = await look();
  expect(before.contacts).toHaveLength(4);
  expect(before.groups.map(({ id }) => id)).toEqual([chess]);
  expect(before.isDark).toBe(false);
  await anna.background();
  await app.preferences.hydrate(); // as a task does that wakes the app
  await anna.foreground();
  await Promise.all([app.contacts.hydrate(), app.groups.hydrate()]); // as their pages do
  await app.lock.showDecoy(); // its PIN once more
  expect(await look()).toEqual(before);

  await app.lock.showReal();
  await until(async () => (await app.groups.groups()).some(({ id }) => id === group));
  expect(await app.groups.groups()).toHaveLength(1);
  expect((await app.contacts.contacts()).map(({ orvelId }) => orvelId)).toEqual([ben.orvelId]);
  expect(await app.preferences.themeDark()).toBe(true);
});

test("a text that waits for a network in the decoy keeps its whole time", async () => {
  const [anna] = await startPhones(await startRelays(), "Anna");
  await anna.isOnline();
  await anna.app.lock.showDecoy();
  await anna.cut();
  await until(async () => !(await anna.app.connection.online()));
  const [contact] = await anna.app.contacts.contacts();
  const decoyId = contact?.orvelId ?? "";
  const newest = async () => (await anna.app.messages.loadChat(decoyId)).at(-1);
  await anna.app.messages.setChatEphemeralTimer(decoyId, 3600);
  await anna.app.write(decoyId, "are you there?");
  await anna.jump(2 * 3_600_000);
  await anna.app.messages.pruneExpired();
  expect(await newest()).toMatchObject({ body: "are you there?", deliveryStatus: "pending" });
  await anna.kill();
  await anna.start();
  await anna.app.lock.showDecoy(); // sooner than the app has tried to connect
  expect(await newest()).toMatchObject({ body: "are you there?", deliveryStatus: "pending" });
  await until(async () => !(await anna.app.connection.online()));
  expect(await newest()).toMatchObject({ body: "are you there?", deliveryStatus: "pending" });
  await anna.restore();
  await until(async () => (await newest())?.deliveryStatus === "sent");
  await anna.jump(2 * 3_600_000);
  await until(async () => (await newest())?.body !== "are you there?");
});

test("a text that waits in the decoy leaves with the connection, though the decoy isn't open", async () => {
  const [anna] = await startPhones(await startRelays(), "Anna");
  await anna.app.lock.showDecoy();
  await anna.cut();
  await until(async () => !(await anna.app.connection.online()));
  const [marco = "", lucia = ""] = (await anna.app.contacts.contacts()).map((one) => one.orvelId);
  const newest = async (chatId: string) => (await anna.app.messages.loadChat(chatId)).at(-1);
  await anna.app.messages.setChatEphemeralTimer(lucia, 3600);
  for (const chatId of [marco, lucia]) await anna.app.write(chatId, "are you there?");
  await anna.kill();
  await anna.restore();
  await anna.start();
  await anna.isOnline();
  await anna.jump(2 * 3_600_000);
  await anna.app.lock.showDecoy();
  expect(await newest(marco)).toMatchObject({ body: "are you there?", deliveryStatus: "sent" });
  expect(await newest(lucia)).not.toMatchObject({ body: "are you there?" });

  await anna.isOnline();
  await anna.app.write(marco, "good night");
  await anna.app.lock.showReal(); // before it has its tick
  await anna.jump(10_000);
  await anna.app.lock.showDecoy();
  expect(await newest(marco)).toMatchObject({ body: "good night", deliveryStatus: "sent" });
});

test.each(["the lock was on screen", "a task was run"])(
  "a text that waits in the decoy has left when the app ended before that was opened: %s",
  async (what) => {
    const [anna] = await startPhones(await startRelays(), "Anna");
    await anna.app.lock.showDecoy();
    await anna.cut();
    await until(async () => !(await anna.app.connection.online()));
    const [marco] = await anna.app.contacts.contacts();
    const chatId = marco?.orvelId ?? "";
    await anna.app.write(chatId, "are you there?");
    await anna.kill();
    const decoy = () => itemsOf(anna.folder)[DECOY_ITEM];
    const before = decoy();
    await anna.restore();
    await anna.start(what === "a task was run" ? "scheduled messages" : undefined);
    await until(() => decoy() !== before);
    await anna.kill();
    await anna.cut();
    await anna.jump(10_000);
    await anna.start();
    await anna.app.lock.showDecoy();
    const newest = (await anna.app.messages.loadChat(chatId)).at(-1);
    expect(newest).toMatchObject({ body: "are you there?", deliveryStatus: "sent" });
  },
);

test.each(["the decoy", "the own profile"])(
  "a text that has waited for a day in %s has failed, and leaves when it is sent once more",
  async (profile) => {
    const relays = await startRelays();
    const [anna, ben] = await startPhones(relays, "Anna", "Ben");
    await anna.scan(ben);
    await ben.stop();
    if (profile === "the decoy") await anna.app.lock.showDecoy();
    await anna.cut();
    await until(async () => !(await anna.app.connection.online()));
    const [contact] = await anna.app.contacts.contacts();
    const chatId = contact?.orvelId ?? "";
    const isNow = (deliveryStatus: string) =>
      until(async () => {
        const newest = (await anna.app.messages.loadChat(chatId)).at(-1);
        return newest?.body === "are you there?" && newest.deliveryStatus === deliveryStatus;
      });
    await anna.app.write(chatId, "are you there?").catch(() => {});
    await isNow("pending");
    await relays.jump(25 * 3_600_000);
    await anna.restore();
    await isNow("failed");
    await anna.app.retryFailed(chatId);
    await isNow("sent");
  },
);

test("the decoy shows that there is no network, however soon it was opened", async () => {
  const relays = await startRelays();
  const [anna] = await startPhones(relays, "Anna");
  await anna.stop();
  const { folder } = anna;
  const { app } = await startPhone({ relays, folder, isIdle: true, isCut: true });
  await app.identity.hydrate(); // the lock is there by now, and nothing has begun to connect
  await app.lock.showDecoy();
  await until(async () => !(await app.connection.online()), 10_000);
});

test("on a full disk, too, nothing tells of the user's own profile after the decoy", async () => {
  const [anna, ben] = await startPhones(await startRelays(), "Anna", "Ben");
  await Promise.all([anna.scan(ben), ben.scan(anna)]);
  await anna.app.lock.chooseDecoyPin("222222");
  const hear = async (text: string) => {
    await anna.kill();
    await ben.app.write(anna.orvelId, text);
    await anna.start({ kind: "wakeup" });
    await until(async () =>
      (await anna.app.db.loadMessagesByChat(ben.orvelId)).some(({ body }) => body === text),
    );
  };
  await hear("hello");
  await until(() => anna.tray.items.length === 1 && anna.tray.badge === 1);

  for (const text of ["rendezvous at nine", "rendezvous at ten"]) {
    await anna.app.fillDiskAfter(0); // until the app ends
    await anna.app.lock.showDecoy();
    await hear(text);
    await anna.app.push.syncAppBadge();
    expect(anna.tray).toEqual({ items: [], badge: 0 });
    await anna.app.fillDiskAfter(0);
    await anna.app.lock.showReal();
  }
  await hear("and now?");
  await until(() => anna.tray.items.length === 1);
});
