import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type Phone, startPhone, startPhones } from "./phone";
import { randomFrom } from "./randomFrom";
import { startRelays } from "./relays";
import { until } from "./until";

/**
 * Somebody has the decoy's PIN for a day, changes whatever the decoy lets one change, and comes back after
 * the app was ended and started. All that they see is compared with another phone, whose owner has
 * nothing but what the decoy shows, and does the same.
 * DECOY_SEED=<seed> repeats a run, DECOY_RUNS=<number> makes so many.
 */

const { DECOY_SEED, DECOY_RUNS = "1" } = process.env;
const firstSeed = Number(DECOY_SEED ?? Math.floor(Math.random() * 1e9));
const seeds = Array.from({ length: Number(DECOY_RUNS) }, (_, i) => firstSeed + i);

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const [REAL_PIN, DECOY_PIN, NEW_PIN] = ["111111", "222222", "333333"];

/** All that somebody sees who opens the app and looks around. */
async function look({ app }: Phone) {
  const contacts = await app.contacts.contacts();
  const groups = await app.groups.groups();
  const chats = [...contacts.map(({ orvelId }) => orvelId), ...groups.map(({ id }) => id)];
  const texts = await Promise.all(chats.map((chatId) => app.messages.loadChat(chatId)));
  const files = await Promise.all(texts.flat().map(({ mediaUri }) => app.resolveMedia(mediaUri)));
  const previews = Object.values(await app.messages.previews());
  return {
    contacts,
    groups,
    texts,
    files: files.map((file) => file !== null),
    staged: (await app.files.list(await app.stagingFolder("scheduledposts"))).length,
    list: previews
      .map(({ body, createdAt, deleted }) => ({ body, createdAt, deleted }))
      .toSorted((a, b) => a.createdAt - b.createdAt),
    unread: await app.messages.unreadCounts(),
    timers: await app.messages.ephemeralTimers(),
    drafts: await app.messages.drafts(),
    pins: await app.messages.pinnedMsg(),
    votes: await app.polls.hydrate().then(async () => Object.values(await app.polls.results())),
    scheduled: await app.scheduled.scheduled(),
    lists: await app.distribution.hydrate().then(() => app.distribution.lists()),
    searches: await app.recentSearches.read(),
    id: (await app.identity.identity())?.orvelId,
    name: await app.identity.displayName(),
    color: await app.identity.avatarColor(),
    status: await app.identity.profileStatus(),
    isDark: await app.preferences.themeDark(),
    language: await app.preferences.language(),
    receipts: await app.preferences.readReceipts(),
    muted: await app.preferences.mutedChats(),
    isOnline: await app.connection.online(),
    push: await app.unifiedPushChoice.shownDistributor(),
    tor: await app.shownTorChoice(),
  };
}

/** Random on every phone, or shown nowhere. */
const UNSEEN = new Set([
  ...["id", "chatId", "groupId", "recipientOrvelId", "mediaUri", "encryptedPayload", "postMeta"],
  ...[
    "signingPublicKeyB64",
    "provenSigningKeyB64",
    "adminSig",
    "adminSigBy",
    "countsSig",
    "govSig",
  ],
  "adminOnlyInvite",
]);

const isNothing = (value: unknown): boolean =>
  !value || (typeof value === "object" && Object.keys(value).length === 0);

/** What was done on both phones was done at the same time. */
const isSameTime = (one: unknown, other: unknown): boolean =>
  Number(one) > 1e12 && Math.abs(Number(one) - Number(other)) < 60_000;

/** Each with the way there. */
function differences(one: unknown, other: unknown, path = ""): string[] {
  if ((isNothing(one) && isNothing(other)) || isSameTime(one, other)) return [];
  if (typeof one !== "object" || typeof other !== "object" || !one || !other) {
    return one === other ? [] : [`${path}: ${one} / ${other}`];
  }
  const [a, b] = [one, other] as [Record<string, unknown>, Record<string, unknown>];
  return [...new Set([...Object.keys(a), ...Object.keys(b)])]
    .filter((key) => path === "" || !UNSEEN.has(key))
    .flatMap((key) => differences(a[key], b[key], `${path}.${key}`));
}

/** Gives the decoy contacts whom a relay knows, so that another phone can write to them. */
async function befriend(phone: Phone, friends: readonly Phone[]): Promise<void> {
  const invented = await phone.app.contacts.contacts();
  await phone.kill();
  const path = join(phone.folder, "secure-store.json");
  let items = readFileSync(path, "utf8");
  for (const [i, friend] of friends.entries()) {
    const { orvelId = "", publicKeyB64 = "" } = (await friend.app.identity.identity()) ?? {};
    items = items
      .replaceAll(invented[i]?.orvelId ?? "", orvelId)
      .replaceAll(invented[i]?.publicKeyB64 ?? "", publicKeyB64);
  }
  writeFileSync(path, items);
  await phone.start();
}

const idOf = async ({ app }: Phone, name: string): Promise<string> => {
  const contact = (await app.contacts.contacts()).find((one) => one.profileName === name);
  const group = (await app.groups.groups()).find((one) => one.name === name);
  return contact?.orvelId ?? group?.id ?? "";
};

/** What the decoy lets one change, a part of it between two restarts. The first comes first. */
const CHANGES: readonly ((phone: Phone) => Promise<unknown>)[] = [
  async (phone) => {
    const [lucia, keller] = [await idOf(phone, "lucia.m"), await idOf(phone, "anna.keller")];
    await phone.app.makeGroup("Chess", [lucia, keller]);
    await phone.app.write(lucia, "shall we play?");
  },
  async (phone) => {
    const marco = await idOf(phone, "marco.rossi");
    await phone.app.messages.clearChat(marco);
    await phone.app.contacts.removeContact(marco);
    await phone.app.contacts.setBlocked(await idOf(phone, "david.r"), true);
  },
  ({ app }) => app.lock.setShownPin(NEW_PIN),
  async ({ app }) => {
    await app.identity.updateProfile("Somebody", "#3b82f6");
    await app.identity.updateStatus("at the chess club");
  },
  async (phone) => {
    const [lucia, keller] = [await idOf(phone, "lucia.m"), await idOf(phone, "anna.keller")];
    await phone.app.writeToGroup(await idOf(phone, "Chess"), "Tuesday at six");
    await phone.app.messages.setChatEphemeralTimer(lucia, 3600);
    await phone.app.write(lucia, "gone within the hour");
    await phone.app.messages.saveDraft(keller, "I wanted to");
    await phone.app.messages.togglePin(lucia, "decoy-1-0");
    await phone.app.messages.softDelete(keller, "decoy-2-1");
  },
  async (phone) => {
    const mediaUri = `${await phone.app.files.cacheDirectory()}recording-1.m4a`;
    await phone.app.files.writeBytes(mediaUri, new Uint8Array(9));
    const draft = { type: "audio", body: "", mediaUri };
    await phone.app.sendDraft(await idOf(phone, "anna.keller"), draft);
    await phone.app.schedulePost(await idOf(phone, "Chess"), "Our plan", Date.now() + 90 * DAY_MS);
  },
  async (phone) => {
    const lucia = await idOf(phone, "lucia.m");
    await phone.app.preferences.set("themeDark", false);
    await phone.app.preferences.set("language", "it");
    await phone.app.preferences.set("readReceipts", true);
    await phone.app.contacts.muteContact(lucia, true);
    await phone.app.contacts.setNickname(lucia, "Lu");
    await phone.app.messages.toggleStar(lucia, "decoy-1-1");
    await phone.app.messages.toggleReaction(lucia, "decoy-1-2", "👍");
  },
  async (phone) => {
    const [lucia, keller] = [await idOf(phone, "lucia.m"), await idOf(phone, "anna.keller")];
    await phone.app.distribution.create("Players", [lucia, keller]);
    await phone.app.recentSearches.change(() => ["chess"]);
    await phone.app.schedule(lucia, "see you", Date.now() + 90 * DAY_MS);
    await phone.app.contacts.archiveContact(await idOf(phone, "sofia.lopez"), true);
  },
  async (phone) => {
    const chess = await idOf(phone, "Chess");
    await phone.app.writeToGroup(chess, "[poll:When?|at six|at seven]", "poll-1");
    await phone.app.vote(chess, "poll-1", 1);
    await phone.app.contacts.setNickname(await idOf(phone, "lucia.m"), null);
  },
  async ({ app }) => {
    await app.unifiedPushChoice.leaveDistributor();
    await app.chooseTorConnection("snowflake", null);
  },
];

test.each(seeds)("for a day nothing tells that the decoy isn't all there is: %i", async (seed) => {
  const random = randomFrom(seed);
  const relays = await startRelays();
  const names = ["Anna", "Ben", "Marco", "Lucia", "Keller"] as const;
  const [anna, ben, ...friends] = await startPhones(relays, ...names);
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
  await befriend(anna, friends);
  await Promise.all(friends.map((friend) => friend.stop()));
  await anna.app.lock.showDecoy();
  const twin = await startPhone({ relays });
  await twin.app.restore(await anna.app.backUp());
  await twin.app.preferences.set("appLockEnabled", true);
  await twin.app.lock.setPIN(DECOY_PIN);
  await twin.app.installDistributors("io.heckel.ntfy");
  await twin.app.unifiedPushChoice.chooseDistributor("io.heckel.ntfy", String);

  const told: unknown[] = [];
  const watching = setInterval(() => {
    const { items, badge } = anna.tray;
    if (items.length > 0 || badge > 0) told.push({ badge, items: items.map((i) => i.body) });
  }, 10);
  const sent: string[] = [];
  const says = async (text: string, to = random() < 0.5 ? anna.orvelId : sources) => {
    sent.push(text);
    if (to === sources) await ben.app.writeToGroup(sources, text);
    else await ben.app.write(to, text);
  };
  /** Nothing waits then: ended a moment later, one phone would have sent it and the other one not. */
  const isSame = (mayWait = false) =>
    until(async () => {
      const seen = await look(anna);
      expect(differences(seen, await look(twin))).toEqual([]);
      return mayWait || seen.texts.flat().every((text) => text.deliveryStatus !== "pending");
    });

  const startWithoutNetwork = async (phone: Phone) => {
    await phone.kill();
    await phone.cut();
    await phone.start();
    if (phone === anna) await phone.app.lock.showDecoy();
    await phone.app.write(await idOf(phone, "lucia.m"), "are you there?");
  };
  const lonelyRound = Math.floor(random() * CHANGES.length);
  const [first, ...others] = CHANGES;
  const order = others
    .map((change) => ({ change, place: random() }))
    .toSorted((a, b) => a.place - b.place);
  for (const [round, change] of [first, ...order.map((one) => one.change)].entries()) {
    await Promise.all([change?.(anna), change?.(twin)]);
    await isSame();
    await Promise.all([anna.kill(), twin.kill()]);
    await says(`rendezvous ${round}`, anna.orvelId);
    await relays.jump(2 * HOUR_MS + random() * HOUR_MS);
    const tasks = ["scheduled messages", "call service", { kind: "wakeup" }] as const;
    await anna.start(tasks[Math.floor(random() * tasks.length)]);
    await until(() => anna.app.client.isConnected());
    await says(`and ${round}`);
    await anna.kill();

    await Promise.all([anna.start(), twin.start()]); // somebody looks at the lock, and leaves it again
    await anna.isOnline();
    const { preferences } = anna.app;
    expect(await preferences.themeDark()).toBe(await twin.app.preferences.themeDark());
    const language = await twin.app.preferences.language();
    await until(async () => (await anna.app.spokenLanguage()) === language);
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
    for (const pin of [DECOY_PIN, NEW_PIN]) {
      const opens = (await twin.app.lock.judgePin(pin)) === "real";
      expect([pin, await anna.app.lock.judgePin(pin)]).toEqual([pin, opens ? "decoy" : "wrong"]);
    }
    await anna.app.lock.showDecoy();
    expect([round, told]).toEqual([round, []]);
    await isSame();
    if (round !== lonelyRound) continue;
    await Promise.all([anna, twin].map(startWithoutNetwork));
    await until(async () => !(await twin.app.connection.online()));
    await isSame(true);
    if (random() < 0.5) await Promise.all([anna.kill(), twin.kill()]);
    await Promise.all([anna.restore(), twin.restore()]);
    await Promise.all([anna.start(), twin.start()]);
    await anna.app.lock.showDecoy();
    await isSame();
  }

  // While the app was locked, the owner's work went on.
  expect(await ben.app.texts(anna.orvelId)).toContain("sent by itself");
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
  expect(await anna.app.preferences.themeDark()).toBe(true);
  expect((await anna.app.contacts.contacts()).map(({ name }) => name)).toEqual(["Ben"]);
  expect(await anna.app.unifiedPushChoice.shownDistributor()).toBe("io.heckel.ntfy");
  expect(await anna.app.lock.judgePin(DECOY_PIN)).toBe("decoy");
  await anna.background();
  await ben.app.write(anna.orvelId, "welcome back");
  await until(() => anna.tray.items.some(({ body }) => body.includes("welcome back")));
});
