import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { startPhone, startPhones } from "./phone";
import { startRelays } from "./relays";
import { until } from "./until";

/** Between texts, or a phone with slow storage falls far behind. */
const WRITING_PAUSE_MS = 100;

test("a new identity is usable at once, and registers by itself when the relay is back", async () => {
  const relays = await startRelays();
  await relays.official.stop();
  const anna = await startPhone({ relays });
  await anna.generate("Anna");
  expect(await anna.app.identity.status()).toBe("ready");
  await until(async () => (await anna.app.identity.publishStatus()) === "failed");

  await relays.official.restart();
  await anna.isOnline();
  expect(await anna.app.identity.publishStatus()).toBe("published");
});

test("a login without an answer is repeated, and a lost connection comes back", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  relays.official.spoil("auth:response", { answer: { ok: true } }); // the relay forgets about it
  relays.official.dropConnections();
  await until(async () => !(await anna.app.client.isConnected()));
  await until(() => relays.official.log.filter(({ name }) => name === "auth:response")[1]);
  await anna.jump(7_000);
  await anna.isOnline();

  await anna.cut();
  await until(async () => !(await anna.app.connection.online()));
  await anna.restore();
  await anna.isOnline();
  expect(await anna.app.connection.online()).toBe(true);
});

test("whoever wants bridges that don't start isn't left connected without them", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  await anna.isOnline();
  await anna.app.setFault("tor.startTransports", "fail");
  await anna.app.chooseTorConnection("obfs4", null);
  await until(async () => !(await anna.app.client.isConnected()));
  await pause(1_000); // it would be back by now
  expect(await anna.app.client.isConnected()).toBe(false);
  expect(await anna.app.isMailboxAuthed()).toBe(false);
  await anna.app.setFault("tor.startTransports", null);
  await anna.app.chooseTorConnection("obfs4", null);
  await anna.isOnline();
});

test("identity, profiles, contacts and chats survive a restart, and a kill in mid-write", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna", hasSlowStorage: true });
  const ben = await startPhone({ relays, name: "Ben" });
  await anna.app.contacts.addByOrvelId(ben.orvelId, "Benny");
  await anna.app.profiles.hydrate();
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  const remember = async () => ({
    orvelId: (await anna.app.identity.identity())?.orvelId,
    name: await anna.app.identity.displayName(),
    contacts: await anna.app.contacts.contacts(),
    profiles: await anna.app.profiles.profiles(),
  });
  const before = await remember();
  expect(before).toMatchObject({ name: "Anna", contacts: [{ name: "Benny" }] });
  expect(before.profiles.map(({ slotId }) => slotId)).toEqual(["self", work.slotId]);

  const writing = (async () => {
    for (let n = 0; ; n++) {
      await anna.app.messages.append({
        id: `m${n}`,
        chatId: ben.orvelId,
        direction: "out",
        body: `text ${n}`,
        createdAt: n,
      });
    }
  })().catch(() => {});
  await until(async () => (await anna.app.db.loadMessagesByChat(ben.orvelId)).length > 20);
  await anna.kill();
  await writing;
  await anna.start();
  await until(() => anna.app.contacts.get(ben.orvelId));
  await anna.app.profiles.hydrate();
  expect(await remember()).toMatchObject(before);
  const chat = await anna.app.messages.loadChat(ben.orvelId);
  const first = chat[0]?.createdAt ?? 0;
  expect(chat.map(({ body }) => body)).toEqual(chat.map((_, n) => `text ${first + n}`));
});

test("the push endpoint is withdrawn when the profile is left", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna" });
  await anna.hasMailbox();
  await anna.app.identity.switchSlot(await anna.app.identity.createSlot());
  const told = await until(() =>
    relays.official.log.find(({ name }) => name === "mailbox:push:endpoint"),
  );
  expect(told.body).toMatchObject({ endpoint: null });
});

test("mail for one profile never gets into another, however often they are switched", async () => {
  const relays = await startRelays();
  const anna = await startPhone({ relays, name: "Anna", hasSlowStorage: true });
  const ben = await startPhone({ relays, name: "Ben" });
  await ben.app.contacts.addByOrvelId(anna.orvelId);
  const written: string[] = [];
  let isWriting = true;
  const writing = (async () => {
    while (isWriting) {
      written.push(`text ${written.length}`);
      await ben.app.write(anna.orvelId, written.at(-1) ?? "").catch(() => {});
      await pause(WRITING_PAUSE_MS);
    }
  })();
  const switchTo = async (slot: string) => {
    await anna.app.profiles.switchProfile(slot);
    expect(await anna.app.identity.status()).toBe("ready");
  };

  await until(async () => (await anna.app.texts(ben.orvelId)).length > 3);
  await anna.app.profiles.hydrate();
  const work = await anna.app.profiles.createProfile("Work", "#3b82f6");
  const family = await anna.app.profiles.createProfile("Family", "#ec4899");
  for (const slot of [work.slotId, family.slotId, "self", work.slotId]) {
    await switchTo(slot);
    if (slot !== "self") expect(await anna.app.texts(ben.orvelId)).toEqual([]);
  }
  await anna.app.profiles.removeProfile(family.slotId);
  await anna.app.profiles.removeProfile(work.slotId);
  expect(await anna.app.identity.activeSlotId()).toBe("self");
  isWriting = false;
  await writing;
  await until(async () => (await anna.app.texts(ben.orvelId)).length >= written.length);
  expect((await anna.app.texts(ben.orvelId)).sort()).toEqual(written.sort());
});

test("whoever is no longer blocked sees the own photo again", async () => {
  const [anna, ben] = await startPhones(await startRelays(), "Anna", "Ben");
  await anna.scan(ben);
  await ben.scan(anna);
  const isSeen = (photo: string | null) =>
    until(async () => {
      const contact = await ben.app.contacts.get(anna.orvelId);
      return (contact?.avatarImage ?? null) === photo;
    });
  await anna.app.identity.updateProfile("Anna", "#3b82f6", "fox");
  await isSeen("fox");
  await anna.app.contacts.setBlocked(ben.orvelId, true);
  await anna.app.identity.updateProfile("Anna", "#3b82f6", "owl");
  await isSeen(null);
  await until(async () => (await anna.app.db.countOutboxJobs()) === 0); // the greeting of before
  await anna.app.contacts.setBlocked(ben.orvelId, false);
  await isSeen("owl");
});
