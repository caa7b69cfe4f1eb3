import { expect, test } from "vitest";
import { type Phone, startPhones } from "./phone";
import { randomFrom } from "./randomFrom";
import { startRelays } from "./relays";
import { until } from "./until";

const HOUR_MS = 3_600_000;
const [REAL_PIN, DECOY_PIN, NEW_PIN] = ["111111", "222222", "333333"];

/** All that somebody sees who opens the decoy and looks around. */
async function look({ app }: Phone) {
  const contacts = await app.contacts.contacts();
  const groups = await app.groups.groups();
  const chats = [...contacts.map(({ orvelId }) => orvelId), ...groups.map(({ id }) => id)];
  const texts = await Promise.all(chats.map((chatId) => app.messages.loadChat(chatId)));
  return {
    contacts,
    groups,
    texts,
    media: await Promise.all(texts.flat().map(({ mediaUri }) => app.resolveMedia(mediaUri))),
    postMedia: await app.files.list(`${await app.files.cacheDirectory()}scheduledposts/`),
    list: await app.messages.previews(),
    timers: await app.messages.ephemeralTimers(),
    drafts: await app.messages.drafts(),
    pins: await app.messages.pinnedMsg(),
    votes: await app.polls.results(),
    scheduled: await app.scheduled.scheduled(),
    lists: await app.distribution.hydrate().then(() => app.distribution.lists()),
    searches: await app.recentSearches.read(),
    id: (await app.identity.identity())?.orvelId,
    name: await app.identity.displayName(),
    color: await app.identity.avatarColor(),
    status: await app.identity.profileStatus(),
    isDark: await app.preferences.themeDark(),
    language: await app.spokenLanguage(),
    receipts: await app.preferences.readReceipts(),
    muted: await app.preferences.mutedChats(),
    push: await app.unifiedPushChoice.shownDistributor(),
    tor: await app.shownTorChoice(),
  };
}

test("for a day of restarts nothing tells that the decoy isn't all there is", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startPhones(relays, "Anna", "Ben");
  const { app } = anna;
  await anna.scan(ben);
  await ben.scan(anna);
  await app.write(ben.orvelId, "hello");
  await ben.app.isNewest(anna.orvelId, "hello");
  await ben.app.write(anna.orvelId, "hi");
  await app.isNewest(ben.orvelId, "hi");
  const sources = await ben.app.makeGroup("Sources", [anna.orvelId]);
  await until(async () => (await app.texts(sources)).length > 0);
  await app.installDistributors("io.heckel.ntfy");
  await app.unifiedPushChoice.chooseDistributor("io.heckel.ntfy", String);
  for (const key of ["notifPreview", "notifSummary", "appLockEnabled"] as const) {
    await app.preferences.set(key, true);
  }
  await app.lock.setPIN(REAL_PIN);
  await app.lock.chooseDecoyPin(DECOY_PIN);
  await app.schedule(ben.orvelId, "sent by itself", Date.now() + 5 * HOUR_MS);

  await app.lock.showDecoy();
  const [marco, lucia, keller, david] = (await app.contacts.contacts()).map((c) => c.orvelId);
  if (!marco || !lucia || !keller || !david) throw new Error("the decoy knows nobody");
  let chess = "";
  /** What the decoy lets one change, a part of it between two restarts. */
  const changes: (() => Promise<unknown>)[] = [
    async () => {
      chess = await anna.app.makeGroup("Chess", [lucia, keller]);
      await anna.app.write(lucia, "shall we play?");
    },
    async () => {
      await anna.app.messages.clearChat(marco);
      await anna.app.contacts.removeContact(marco);
      await anna.app.contacts.setBlocked(david, true);
    },
    () => anna.app.lock.setShownPin(NEW_PIN),
    async () => {
      await anna.app.identity.updateProfile("Somebody", "#3b82f6");
      await anna.app.identity.updateStatus("at the chess club");
    },
    async () => {
      await anna.app.writeToGroup(chess, "Tuesday at six");
      await anna.app.messages.setChatEphemeralTimer(lucia, 86_400 * 7);
      await anna.app.messages.saveDraft(keller, "I wanted to");
      await anna.app.messages.togglePin(lucia, "decoy-1-0");
      await anna.app.messages.softDelete(keller, "decoy-2-1");
    },
    async () => {
      const mediaUri = `${await anna.app.files.cacheDirectory()}recording-1.m4a`;
      await anna.app.files.writeBytes(mediaUri, new Uint8Array(9));
      await anna.app.sendDraft(keller, { type: "audio", body: "", mediaUri });
      await anna.app.schedulePost(chess, "Our plan", Date.now() + 90 * 24 * HOUR_MS);
    },
    async () => {
      await anna.app.preferences.set("themeDark", false);
      await anna.app.preferences.set("language", "it");
      await anna.app.preferences.set("readReceipts", true);
      await anna.app.contacts.muteContact(lucia, true);
    },
    async () => {
      await anna.app.distribution.create("Players", [lucia, keller]);
      await anna.app.recentSearches.change(() => ["chess"]);
      await anna.app.schedule(lucia, "see you", Date.now() + 90 * 24 * HOUR_MS);
    },
    async () => {
      await anna.app.unifiedPushChoice.leaveDistributor();
      await anna.app.chooseTorConnection("snowflake", null);
    },
  ];

  const told: unknown[] = [];
  const watching = setInterval(() => {
    const { items, badge } = anna.tray;
    if (items.length > 0 || badge > 0) told.push({ badge, items: items.map((i) => i.body) });
  }, 10);
  const random = randomFrom(37);
  const sent: string[] = [];
  const says = async (text: string, to = random() < 0.5 ? anna.orvelId : sources) => {
    sent.push(text);
    if (to === sources) await ben.app.writeToGroup(sources, text);
    else await ben.app.write(to, text);
  };
  for (const [round, change] of changes.entries()) {
    await change();
    const before = await look(anna);
    await until(async () => JSON.stringify(await look(anna)) === JSON.stringify(before));
    await anna.kill();
    await says(`rendezvous ${round}`, anna.orvelId);
    await relays.jump(2 * HOUR_MS + random() * HOUR_MS);
    const tasks = ["scheduled messages", "call service", { kind: "wakeup" }] as const;
    await anna.start(tasks[Math.floor(random() * tasks.length)]);
    await until(() => anna.app.client.isConnected());
    await says(`and ${round}`);
    await anna.kill();

    await anna.start(); // somebody looks at the lock screen, and leaves it again
    await anna.isOnline();
    expect(await anna.app.preferences.themeDark()).toBe(before.isDark);
    await until(async () => (await anna.app.spokenLanguage()) === before.language);
    await anna.background();
    await says(`there ${round}`);
    if (random() < 0.5) {
      await ben.isOnline();
      await ben.app.startCall(anna.orvelId, "audio");
      await until(async () => (await anna.app.call.status()) === "incoming-ringing");
      await ben.app.endCall();
      await until(async () => (await anna.app.call.status()) !== "incoming-ringing");
    }
    await anna.foreground();
    const pins = round < 2 ? [DECOY_PIN, NEW_PIN] : [NEW_PIN, DECOY_PIN];
    const verdicts = await Promise.all(pins.map((pin) => anna.app.lock.judgePin(pin)));
    expect([round, ...verdicts]).toEqual([round, "decoy", "wrong"]);
    await anna.app.lock.showDecoy();
    expect([round, told]).toEqual([round, []]);
    expect([round, await look(anna)]).toEqual([round, before]);
  }

  await anna.kill();
  await anna.start();
  expect(await anna.app.lock.judgePin(REAL_PIN)).toBe("real");
  await anna.app.lock.showDecoy();
  clearInterval(watching);
  expect(told).toEqual([]);
  await anna.app.lock.showReal();
  await until(async () => (await anna.app.spokenLanguage()) === "en");
  await until(async () => {
    const texts = [...(await anna.app.texts(ben.orvelId)), ...(await anna.app.texts(sources))];
    return sent.every((text) => texts.some((one) => one.endsWith(text)));
  });
  await until(async () => (await ben.app.texts(anna.orvelId)).includes("sent by itself"));
  expect(await anna.app.preferences.themeDark()).toBe(true);
  expect((await anna.app.contacts.contacts()).map(({ name }) => name)).toEqual(["Ben"]);
  expect(await anna.app.unifiedPushChoice.shownDistributor()).toBe("io.heckel.ntfy");
  expect(await anna.app.lock.judgePin(DECOY_PIN)).toBe("decoy");
  await anna.background();
  await ben.app.write(anna.orvelId, "welcome back");
  await until(() => anna.tray.items.some(({ body }) => body.includes("welcome back")));
});
