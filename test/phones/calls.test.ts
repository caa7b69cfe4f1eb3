import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Phone, startPhone } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

/** Phones call each other all the same. */
const WRONG_CLOCK_MS = 300_000;

const statusOf = ({ app }: Phone, ...wanted: string[]) =>
  until(async () => wanted.includes(await app.call.status()));

const callLines = async ({ app }: Phone, peer: Phone) =>
  (await app.texts(peer.orvelId)).filter((text) => text.startsWith("[call:"));

/** Two who know each other. */
async function startFriends(relays: Relays, bensClockAheadMs = 0): Promise<[Phone, Phone]> {
  const [anna, ben] = await Promise.all([
    startPhone({ relays, name: "Anna" }),
    startPhone({ relays, name: "Ben", clockAheadMs: bensClockAheadMs }),
  ]);
  await anna.scan(ben);
  await ben.scan(anna);
  await anna.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(anna.orvelId)).length === 1);
  await ben.app.write(anna.orvelId, "hi");
  await until(async () => (await anna.app.texts(ben.orvelId)).length === 2);
  return [anna, ben];
}

async function talk(caller: Phone, callee: Phone): Promise<void> {
  await caller.app.startCall(callee.orvelId, "audio");
  await statusOf(callee, "incoming-ringing");
  await callee.app.acceptCall();
  for (const phone of [caller, callee]) await statusOf(phone, "in-call");
}

/** The notification of a call that rings. */
const rungBy = ({ tray }: Phone) =>
  tray.items.find(({ data }) => (data as { type?: string } | undefined)?.type === "call");

const isQuiet = async ({ app }: Phone) =>
  expect(await app.openForCalls()).toEqual({ tracks: 0, service: null });

test("two talk, also through other relays, and both chats say how long", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  const home = relays.selfHosted;
  const carla = await startPhone({ relays, name: "Carla", home, clockAheadMs: WRONG_CLOCK_MS });
  await anna.scan(carla);
  await carla.scan(anna);
  await anna.app.write(carla.orvelId, "hello");
  await until(async () => (await carla.app.texts(anna.orvelId)).length === 1);
  for (const [peer, media, tracks] of [
    [ben, "audio", 1],
    [carla, "video", 2],
  ] as const) {
    await anna.app.startCall(peer.orvelId, media);
    await statusOf(peer, "incoming-ringing");
    await peer.app.acceptCall();
    for (const phone of [anna, peer]) await statusOf(phone, "in-call");
    expect(await peer.app.openForCalls()).toMatchObject({ tracks, service: { title: "Corvane" } });
    await relays.jump(10_000);
    await peer.app.endCall();
    for (const phone of [anna, peer]) await statusOf(phone, "idle");
    for (const phone of [anna, peer]) {
      await isQuiet(phone);
      const lines = await callLines(phone, phone === anna ? peer : anna);
      expect(lines).toEqual([
        expect.stringMatching(new RegExp(`^\\[call:answered:${media}:1\\ds`)),
      ]);
    }
    const unread = await peer.app.messages.unreadCounts();
    expect(unread[anna.orvelId]).toBe(1); // the text, and not the call
  }
});

test("nobody answers: the caller gives up, and the other phone tells of one missed call", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await ben.background();
  await until(() => rungBy(ben));
  await ben.foreground();
  await relays.jump(45_000);
  for (const phone of [anna, ben]) await statusOf(phone, "idle");
  expect(await callLines(anna, ben)).toEqual(["[call:missed:audio:0s]"]);
  expect(await anna.app.alertTitles()).toEqual([]);
  const missed = () => ben.tray.items.filter(({ id }) => id.startsWith("missed-call"));
  await until(() => missed().length === 1 && !rungBy(ben));

  // The caller's network dies while it rings.
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await anna.cut();
  await relays.jump(61_000);
  await statusOf(ben, "idle");
  await until(async () => (await callLines(ben, anna)).length === 2);
  await isQuiet(ben);
});

test("who calls somebody that hasn't accepted them yet reads why nobody answers", async () => {
  const relays = await startRelays();
  const [anna, ben] = await Promise.all([
    startPhone({ relays, name: "Anna" }),
    startPhone({ relays, name: "Ben" }),
  ]);
  await anna.scan(ben);
  await anna.app.write(ben.orvelId, "hello");
  await until(async () => (await anna.app.contacts.get(ben.orvelId))?.caps); // his phone has answered
  await anna.app.startCall(ben.orvelId, "audio");
  await relays.jump(45_000);
  await statusOf(anna, "idle");
  expect(await anna.app.alertTitles()).toEqual(["No answer"]);
});

test.each<[string, (ben: Phone) => Promise<unknown>]>([
  ["is woken", async ({ app }) => app.startHeadlessTask(await app.MAILBOX_WAKE_TASK())],
  ["does its regular work", ({ app }) => app.startTask("orvel.channel-sync", null)],
])("a closed app that %s lives as long as a call rings", async (_, begin) => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await ben.background();
  let isAwake = true;
  void begin(ben).then(() => {
    isAwake = false;
  });
  await anna.app.startCall(ben.orvelId, "audio");
  await until(() => rungBy(ben));
  await relays.jump(13_000);
  await pause(200); // without a call it would be over now
  expect(isAwake).toBe(true);
  await anna.app.endCall();
  await until(() => !isAwake && !rungBy(ben));
});

test("the notification of a call that rang as the process ended goes with the next start", async () => {
  const [anna, ben] = await startFriends(await startRelays());
  await ben.background();
  await anna.app.startCall(ben.orvelId, "audio");
  await until(() => rungBy(ben));
  await ben.kill();
  await anna.app.endCall();
  await ben.start();
  await until(() => !rungBy(ben));
});

test("a call holds though the connection drops as it is made, taken or given up", async () => {
  const relays = await startRelays();
  const { official } = relays;
  const [anna, ben] = await startFriends(relays);
  const isIn = ({ name }: { name: string }) => name === "envelope:mb";
  const earlier = official.log.filter(isIn).length;
  official.spoil("envelope:mb", { dropped: true });
  await anna.app.startCall(ben.orvelId, "audio");
  await until(() => official.log.filter(isIn).length > earlier);
  official.dropConnections();
  await statusOf(ben, "incoming-ringing");

  const whileOffline = async (phone: Phone, act: () => Promise<void>) => {
    await phone.cut();
    await until(async () => !(await phone.app.client.isConnected()));
    await act();
    official.spoil("mailbox:auth:response", { delayMs: 2_000 }); // the identity is let in before
    await phone.restore();
  };
  await whileOffline(ben, ben.app.acceptCall);
  for (const phone of [anna, ben]) await statusOf(phone, "in-call");
  await ben.app.endCall();
  for (const phone of [anna, ben]) await statusOf(phone, "idle");
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await whileOffline(anna, anna.app.endCall);
  await statusOf(ben, "idle");
  expect(official.log.filter(({ name }) => name.startsWith("call:"))).toEqual([]);
});

test("without TURN credentials both calls fail, and the next one asks again", async () => {
  const relays = await startRelays();
  relays.official.spoil("GET /turn/credentials", { status: 403, times: 1000 });
  const [anna, ben] = await startFriends(relays);
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await ben.app.acceptCall();
  await statusOf(anna, "connecting");
  await relays.jump(31_000);
  for (const phone of [anna, ben]) {
    await statusOf(phone, "idle");
    await isQuiet(phone);
    expect(await phone.app.alertTitles()).toEqual(["Call failed"]);
  }
  relays.official.spoil("GET /turn/credentials", { times: 0 });
  await talk(anna, ben);
  await anna.app.endCall();

  // A relay that is silent for once has the old ones still.
  relays.official.spoil("GET /turn/credentials", { status: 503, times: 1000 });
  for (const phone of [anna, ben]) {
    await statusOf(phone, "idle");
    await phone.cut();
    await until(async () => !(await phone.app.client.isConnected()));
    await phone.restore();
    await phone.isOnline();
  }
  await talk(anna, ben);
});

test("the caller learns that the other one couldn't talk, also before the answer has arrived", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await ben.app.setFault("webrtc.capture", "fail");
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await ben.app.acceptCall();
  for (const phone of [anna, ben]) await statusOf(phone, "idle");
  expect(await anna.app.alertTitles()).toEqual(["Call failed"]);
  expect(await ben.app.alertTitles()).toEqual(["No microphone"]);
  for (const [phone, peer] of [
    [anna, ben],
    [ben, anna],
  ] as const) {
    await until(async () => (await callLines(phone, peer))[0] === "[call:failed:audio:0s]");
  }
  expect(ben.tray.items.filter(({ id }) => id.startsWith("missed-call"))).toEqual([]);
});

test("an answer given in a notification counts for its own call only, also of a closed app", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays, WRONG_CLOCK_MS);
  const dora = await startPhone({ relays, name: "Dora", clockAheadMs: -WRONG_CLOCK_MS });
  await dora.scan(ben);
  await ben.scan(dora);
  await dora.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(dora.orvelId)).length === 1);

  await ben.stop();
  await anna.app.startCall(ben.orvelId, "audio");
  await ben.start("call service");
  await until(() => rungBy(ben));
  const rung = rungBy(ben);
  await anna.app.endCall();
  await statusOf(ben, "idle");
  await ben.press(rung, "ACCEPT_CALL");
  await relays.jump(20_000);
  await dora.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await ben.app.takePendingAction();
  expect(await ben.app.call.status()).toBe("incoming-ringing");
  await ben.press(rungBy(ben), "ACCEPT_CALL");
  await ben.app.takePendingAction();
  for (const phone of [dora, ben]) await statusOf(phone, "in-call");
});

test("the caller hears of a call that is declined in the notification of an app that was closed", async () => {
  const [anna, ben] = await startFriends(await startRelays());
  await ben.background();
  await anna.app.startCall(ben.orvelId, "audio");
  await until(() => rungBy(ben));
  await pause(500); // the invite isn't handed over again
  const rung = rungBy(ben);
  await ben.kill();
  await ben.press(rung, "DECLINE_CALL");
  await until(async () => (await callLines(anna, ben))[0] === "[call:declined:audio:0s]");
});

test("a call that was declined is no news to whoever has declined it", async () => {
  const [anna, ben] = await startFriends(await startRelays());
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await ben.app.endCall("declined");
  await until(async () => (await callLines(ben, anna))[0] === "[call:declined:audio:0s]");
  expect((await ben.app.messages.unreadCounts())[anna.orvelId]).toBe(1); // the text
});

test("who hides the IP address names none but the relay's", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await ben.app.preferences.set("hideCallIp", false);
  await talk(anna, ben);
  const [byBen, byAnna] = [await ben.app.heardCandidates(), await anna.app.heardCandidates()];
  expect(byBen.length).toBeGreaterThan(0);
  expect(byBen.every((candidate) => candidate.includes("typ relay"))).toBe(true);
  expect(byAnna.some((candidate) => candidate.includes("typ host"))).toBe(true);
});

test("two who call each other at once talk, a third one is told that the line is busy, and one of the two can call again", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await Promise.all([
    anna.app.startCall(ben.orvelId, "audio"),
    ben.app.startCall(anna.orvelId, "audio"),
  ]);
  const [first, second] = anna.orvelId > ben.orvelId ? [anna, ben] : [ben, anna];
  await statusOf(first, "incoming-ringing");
  expect(await second.app.call.status()).toBe("outgoing-ringing");
  await first.app.acceptCall();
  for (const phone of [anna, ben]) await statusOf(phone, "in-call");

  const dora = await startPhone({ relays, name: "Dora" });
  await dora.scan(ben);
  await ben.scan(dora);
  await dora.app.write(ben.orvelId, "hello");
  await until(async () => (await ben.app.texts(dora.orvelId)).length === 1);
  await dora.app.startCall(ben.orvelId, "video");
  await statusOf(dora, "idle", "ended");
  expect(await ben.app.call.status()).toBe("in-call");
  await until(async () => (await callLines(ben, dora))[0] === "[call:declined:video:0s]");
  expect((await ben.app.messages.unreadCounts())[dora.orvelId]).toBe(2); // nobody has told Ben

  // An app that was closed in a call knows nothing of it any more, and the other one not yet.
  await anna.kill();
  await anna.start();
  await anna.isOnline();
  await talk(anna, ben);
});

test("a set-up that is cut off opens no microphone, and a profile takes its call along", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  const credentials = "GET /turn/credentials";
  relays.official.spoil(credentials, { delayMs: 400, times: 1000 });
  await anna.restart();
  await anna.isOnline();
  relays.official.spoil(credentials, { delayMs: 8_000, times: 1000 });
  const starting = anna.app.startCall(ben.orvelId, "video");
  await statusOf(anna, "outgoing-ringing");
  await anna.app.endCall();
  await starting;
  relays.official.spoil(credentials, {});
  await isQuiet(anna);
  expect(await ben.app.call.status()).toBe("idle");

  await statusOf(anna, "idle");
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await ben.app.acceptCall();
  await statusOf(anna, "in-call");
  await anna.app.setDuress(true);
  await isQuiet(anna);
  await expect(anna.app.startCall(ben.orvelId, "audio")).rejects.toThrow("not_connected");
});

test("a talk that the duress PIN ends stands in both chats, and the other one hears of the end", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await talk(anna, ben);
  await anna.app.lock.showDecoy();
  await isQuiet(anna);
  await statusOf(ben, "idle");
  await anna.app.lock.showReal();
  const told = [expect.stringMatching(/^\[call:answered:audio/)];
  for (const [phone, peer] of [
    [anna, ben],
    [ben, anna],
  ] as const) {
    expect(await callLines(phone, peer)).toEqual(told);
  }
});

test("the callee's phone tells a caller whose timers stand still that nobody answers", async () => {
  // The connection outlasts the jump.
  const relays = await startRelays({ pingTimeoutMs: 120_000 });
  const [anna, ben] = await startFriends(relays);
  await anna.app.startCall(ben.orvelId, "audio");
  await statusOf(ben, "incoming-ringing");
  await anna.background();
  await ben.jump(60_000);
  await until(async () => (await anna.app.openForCalls()).tracks === 0);
});

test("who is blocked in a call is out of it", async () => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await talk(anna, ben);
  await anna.app.contacts.setBlocked(ben.orvelId, true);
  for (const phone of [anna, ben]) await statusOf(phone, "idle");
  for (const phone of [anna, ben]) await isQuiet(phone);
});

test.each([
  ["deleted", false],
  ["deleted and blocked", true],
])("who is %s in a call is out of it, and isn't back in the list", async (_, block) => {
  const relays = await startRelays();
  const [anna, ben] = await startFriends(relays);
  await talk(anna, ben);
  await anna.app.contacts.removeContact(ben.orvelId, { block });
  for (const phone of [anna, ben]) await statusOf(phone, "idle");
  expect(relays.official.log.filter(({ name }) => name.startsWith("call:"))).toEqual([]);
  await anna.app.historyIsWritten();
  expect(await anna.app.texts(ben.orvelId)).toEqual([]);
  const contacts = await anna.app.db.loadContacts();
  expect(contacts.filter(({ hidden }) => !hidden)).toEqual([]);
});

test("two who have added each other from a contact card can call each other at once", async () => {
  const relays = await startRelays();
  const [anna, ben] = (await Promise.all(
    ["Anna", "Ben"].map((name) => startPhone({ relays, name })),
  )) as [Phone, Phone];
  await Promise.all([anna.app.addById(ben.orvelId, ""), ben.app.addById(anna.orvelId, "")]);
  await until(async () => {
    await anna.app.startCall(ben.orvelId, "audio");
    await pause(300);
    const rings = (await ben.app.call.status()) === "incoming-ringing";
    if (!rings) await anna.app.endCall();
    await statusOf(anna, rings ? "outgoing-ringing" : "idle");
    return rings;
  });
});
