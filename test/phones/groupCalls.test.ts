import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { passUntil } from "./byName";
import { type Phone, startPhones } from "./phone";
import { type Relays, startRelays } from "./relays";
import { until } from "./until";

const HEARTBEAT_MS = 20_000;

/** All know the first one alone, who makes a group in which everybody may call. */
async function startGroup(relays: Relays, ...names: string[]) {
  const phones = await startPhones(relays, ...names);
  const [anna, ...others] = phones as [Phone, ...Phone[]];
  for (const phone of others) await anna.scan(phone);
  const ids = others.map(({ orvelId }) => orvelId);
  const groupId = await anna.app.makeGroup("Friends", ids);
  await anna.app.groups.setGroupPermission(groupId, { whoCanCall: "everyone" });
  for (const { app } of others) {
    await until(async () => {
      const group = await app.db.getGroup(groupId);
      return group?.permissions?.whoCanCall === "everyone";
    });
  }
  return { phones, groupId };
}

/** Each hears all others, and nobody else. */
const talk = (...phones: Phone[]) =>
  Promise.all(
    phones.map(({ app, orvelId }) =>
      until(async () => {
        const others = phones.map((phone) => phone.orvelId).filter((id) => id !== orvelId);
        expect((await app.heardInGroupCall()).sort()).toEqual(others.sort());
        return (await app.groupCall.status()) === "in-call";
      }),
    ),
  );

const hearOfCall = ({ app }: Phone, groupId: string) =>
  until(async () => (await app.activeCalls.calls())[groupId]);

/** By a notification. */
const isTold = ({ tray }: Phone) =>
  tray.items.some(({ data }) => (data as { type?: string })?.type === "group_call_channel");

/** From now on what the first one sends wakes the other one's closed app. */
async function letWake({ official }: Relays, sender: Phone, sleeper: Phone) {
  await sleeper.scan(sender);
  await sleeper.app.write(sender.orvelId, "hello"); // tells the mailboxes
  await until(async () => (await sender.app.texts(sleeper.orvelId)).length > 0);
  await sleeper.app.installDistributors("io.heckel.ntfy");
  await sleeper.app.unifiedPushChoice.chooseDistributor("io.heckel.ntfy", String);
  await until(
    () => official.log.filter(({ name }) => name === "mailbox:push:endpoint").length >= 8,
  );
}

const isQuiet = async ({ app }: Phone) => {
  await until(async () => (await app.groupCall.status()) === "idle");
  expect(await app.openForCalls()).toEqual({ tracks: 0, service: null });
};

test("four talk, two of whom join at once, and one of whom has no network for half a minute", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  await anna.app.startGroupCall(groupId);
  for (const phone of [ben, carla, dora]) await hearOfCall(phone, groupId);
  await ben.app.joinGroupCall(groupId);
  await talk(anna, ben);
  await Promise.all([carla.app.joinGroupCall(groupId), dora.app.joinGroupCall(groupId)]);
  await talk(anna, ben, carla, dora);

  await dora.cut();
  await dora.app.breakConnections();
  await relays.jump(30_000);
  await dora.restore();
  await dora.isOnline();
  await relays.jump(HEARTBEAT_MS);
  await talk(anna, ben, carla, dora);
  for (const { app } of phones) await app.breakConnections();
  await relays.jump(HEARTBEAT_MS);
  await talk(anna, ben, carla, dora);

  await ben.app.hangupGroupCall();
  await talk(anna, carla, dora);
  await ben.app.joinGroupCall(groupId);
  await talk(anna, ben, carla, dora);
  await ben.app.hangupGroupCall();
  await anna.app.hangupGroupCall();
  for (const phone of phones) await isQuiet(phone);
  expect(await ben.app.activeCalls.calls()).toEqual({});
});

test("a call of a plain member reaches those who have never heard of each other", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla", "Dora");
  const [anna, ben, carla, dora] = phones as [Phone, Phone, Phone, Phone];
  await ben.app.startGroupCall(groupId);
  for (const phone of [anna, carla, dora]) await until(() => isTold(phone));
  await carla.app.joinGroupCall(groupId);
  await talk(ben, carla);
  await until(() => !isTold(carla));
  expect(isTold(dora)).toBe(true);
  await ben.app.hangupGroupCall();
  for (const phone of [anna, dora]) await until(() => !isTold(phone));
});

test("two who begin at once, and one whose app died in the call, come to the same one by the button", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await Promise.all([anna, ben].map(({ app }) => app.startGroupCall(groupId)));
  await pause(200);
  await relays.jump(HEARTBEAT_MS);
  await talk(anna, ben);
  await hearOfCall(carla, groupId);
  await carla.app.startGroupCall(groupId);
  await talk(anna, ben, carla);

  await ben.kill();
  for (const { app } of [anna, carla]) await app.loseSightOf(ben.orvelId);
  await ben.start();
  await ben.isOnline();
  await ben.app.startGroupCall(groupId); // knows of no other one yet
  await relays.jump(HEARTBEAT_MS);
  await talk(anna, ben, carla);
});

test("where nobody answers, the call button begins a new call, of which the others hear", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await anna.app.startGroupCall(groupId);
  const { callId } = await hearOfCall(ben, groupId);
  await anna.kill();
  await ben.app.startGroupCall(groupId);
  expect(await ben.app.groupCall.status()).toBe("connecting");
  await relays.jump(15_000);
  await until(async () => (await hearOfCall(carla, groupId)).callId !== callId);
  await carla.app.joinGroupCall(groupId);
  await talk(ben, carla);
  await relays.jump(60_000);
  await talk(ben, carla);
});

test("a call that has ended doesn't come back with somebody who had no network", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  for (const awayMs of [30_000, 75_000]) {
    await anna.app.startGroupCall(groupId);
    await hearOfCall(ben, groupId);
    await ben.app.joinGroupCall(groupId);
    await talk(anna, ben);
    await ben.cut();
    await ben.app.breakConnections();
    await anna.app.hangupGroupCall();
    await isQuiet(anna);
    await until(async () => !(await carla.app.activeCalls.calls())[groupId]);
    await relays.jump(awayMs);
    if (awayMs > 60_000) expect(await ben.app.alertTitles()).toEqual(["Call ended"]);
    await ben.restore();
    await ben.isOnline();
    await until(async () => {
      await ben.jump(1_000);
      return ben.app.isMailboxAuthed();
    });
    await isQuiet(ben);
    for (const { app } of [anna, carla]) expect(await app.activeCalls.calls()).toEqual({});
  }
});

test("who is blocked in a call is heard no more, and hears nothing", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await anna.app.startGroupCall(groupId);
  for (const phone of [ben, carla]) {
    await hearOfCall(phone, groupId);
    await phone.app.joinGroupCall(groupId);
  }
  await talk(anna, ben, carla);
  await carla.app.contacts.setBlocked(ben.orvelId, true);
  const heard = async () =>
    (await Promise.all(phones.map(({ app }) => app.heardInGroupCall()))).map((ids) => ids.length);
  await until(async () => String(await heard()) === "2,1,1");
  for (let beats = 0; beats < 3; beats++) {
    await relays.jump(HEARTBEAT_MS);
    await pause(300);
    expect(await heard()).toEqual([2, 1, 1]);
  }
});

test("the notification of a call goes with it, also after it ended while the app was closed", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await letWake(relays, anna, carla);
  await anna.app.startGroupCall(groupId);
  for (const phone of [ben, carla]) await until(() => isTold(phone));

  await ben.stop();
  await carla.stop();
  await anna.app.hangupGroupCall();
  await until(() => !isTold(carla)); // is woken for it
  expect(isTold(ben)).toBe(true);
  await relays.jump(60_000);
  await ben.start();
  await ben.isOnline();
  await relays.jump(45_000);
  await until(() => !isTold(ben));

  // Whoever began it may die. But a phone that has only slept hears of it again.
  await anna.isOnline();
  await anna.app.startGroupCall(groupId);
  await until(() => isTold(ben));
  await ben.background();
  await relays.jump(10 * 60_000);
  await ben.foreground();
  await ben.isOnline();
  await relays.jump(HEARTBEAT_MS);
  await hearOfCall(ben, groupId);
  await relays.jump(30_000);
  expect(isTold(ben)).toBe(true);
  await anna.kill();
  await passUntil(relays, () => !isTold(ben));
});

test("a closed app notifies once of a call, however often that wakes it", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben");
  const [anna, ben] = phones as [Phone, Phone];
  await letWake(relays, anna, ben);
  await ben.stop();
  await anna.app.startGroupCall(groupId);
  await until(() => isTold(ben));
  for (let minute = 0; minute < 2; minute++) {
    const call = ben.tray.items.find(({ id }) => id.startsWith("group-call"));
    if (call) await ben.press(call, "DISMISS_GROUPCALL");
    await until(() => !isTold(ben));
    await ben.kill();
    await relays.jump(60_000);
    await until(() => ben.isOn);
    await hearOfCall(ben, groupId);
    await pause(300);
    expect(isTold(ben)).toBe(false);
  }
});

test("who isn't in a call can neither end it nor keep others out", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Eve", "Dora");
  const [anna, ben, eve, dora] = phones as [Phone, Phone, Phone, Phone];
  await anna.app.startGroupCall(groupId);
  for (const phone of [ben, eve, dora]) await hearOfCall(phone, groupId);
  await ben.app.joinGroupCall(groupId);
  await talk(anna, ben);

  const callId = await anna.app.groupCall.callId();
  const others = [anna, ben, dora].map(({ orvelId }) => orvelId);
  const lie = (participants: readonly string[]) => {
    const heartbeat = { groupName: "Friends", participants, initiator: eve.orvelId };
    const base = { callId, groupId, media: "audio" };
    return eve.app.sendToMembers("group_call:channel", base, others, JSON.stringify(heartbeat));
  };
  await eve.app.meetMembers(groupId);
  await lie([eve.orvelId]);
  await until(async () => {
    const call = (await dora.app.activeCalls.calls())[groupId];
    return call?.participants[0] === eve.orvelId;
  });
  await eve.app.sendToMembers("group_call:hangup", { callId }, others);
  await lie([]);
  await until(async () => !(await dora.app.activeCalls.calls())[groupId]);
  await talk(anna, ben);

  for (let beats = 0; beats < 2; beats++) await relays.jump(HEARTBEAT_MS); // Anna and Ben go on
  expect(await hearOfCall(dora, groupId)).toMatchObject({ callId, initiator: anna.orvelId });
  await dora.app.joinGroupCall(groupId);
  await talk(anna, ben, dora);
  await eve.app.sendToMembers("group_call:hangup", { callId }, others);
  await lie([]);
  await relays.jump(HEARTBEAT_MS);
  await talk(anna, ben, dora);
});

test("who is removed from the group is out of its call, on all phones", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await anna.app.startGroupCall(groupId);
  for (const phone of [ben, carla]) {
    await hearOfCall(phone, groupId);
    await phone.app.joinGroupCall(groupId);
  }
  await talk(anna, ben, carla);
  await anna.app.groups.removeMember(groupId, ben.orvelId);
  await isQuiet(ben);
  await talk(anna, carla);
  await relays.jump(HEARTBEAT_MS);
  await talk(anna, carla);
  expect(await ben.app.activeCalls.calls()).toEqual({});
});

test("whoever joins exchanges nothing with a member who was just removed, whatever that one sends", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Eve", "Dora");
  const [anna, ben, eve, dora] = phones as [Phone, Phone, Phone, Phone];
  await anna.app.startGroupCall(groupId);
  for (const phone of [ben, eve]) {
    await hearOfCall(phone, groupId);
    await phone.app.joinGroupCall(groupId);
  }
  await talk(anna, ben, eve);
  await relays.jump(HEARTBEAT_MS);
  await until(async () => (await hearOfCall(dora, groupId)).participants.length === 3);

  await eve.app.ignoreGroupNews();
  await anna.app.groups.removeMember(groupId, eve.orvelId);
  await until(async () => !(await dora.app.db.getGroup(groupId))?.members.includes(eve.orvelId));
  await talk(anna, ben);
  const heardBefore = (await eve.app.heardCandidates()).length;
  await dora.app.joinGroupCall(groupId);
  await talk(anna, ben, dora);
  await relays.jump(HEARTBEAT_MS);
  await eve.app.sendToMembers(
    "group_call:offer",
    { callId: await dora.app.groupCall.callId() },
    [dora.orvelId],
    JSON.stringify({ type: "offer", sdp: "v=0" }),
  );
  await pause(300);
  await talk(anna, ben, dora);
  expect((await eve.app.heardCandidates()).length).toBe(heardBefore);
});

test("whoever has blocked the owner doesn't talk with those whom the owner removes", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Eve", "Dora");
  const [anna, ben, eve, dora] = phones as [Phone, Phone, Phone, Phone];
  await dora.app.contacts.setBlocked(anna.orvelId, true);
  await ben.app.startGroupCall(groupId);
  for (const phone of [anna, eve, dora]) {
    await hearOfCall(phone, groupId);
    await phone.app.joinGroupCall(groupId);
  }
  const heardBy = async ({ app }: Phone) => (await app.heardInGroupCall()).sort();
  const idsOf = (...heard: Phone[]) => heard.map(({ orvelId }) => orvelId).sort();
  await until(async () => String(await heardBy(dora)) === String(idsOf(ben, eve)));
  await eve.app.ignoreGroupNews();
  await anna.app.groups.removeMember(groupId, eve.orvelId);
  await until(async () => String(await heardBy(dora)) === String(idsOf(ben)));
  for (let beats = 0; beats < 2; beats++) {
    await relays.jump(HEARTBEAT_MS);
    await pause(300);
    expect(await heardBy(dora)).toEqual(idsOf(ben));
  }
});

test("a call that can't come about ends with one alert, and no microphone stays on", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben");
  const [anna, ben] = phones as [Phone, Phone];
  await anna.app.setFault("webrtc.capture", "fail");
  await anna.app.startGroupCall(groupId);
  await isQuiet(anna);
  expect(await anna.app.alertTitles()).toEqual(["No microphone"]);

  await anna.app.setFault("webrtc.capture", null);
  await anna.app.startGroupCall(groupId);
  await hearOfCall(ben, groupId);
  await anna.kill();
  await ben.app.joinGroupCall(groupId);
  expect(await ben.app.openForCalls()).toMatchObject({ tracks: 1, service: { title: "Friends" } });
  await ben.jump(30_000);
  await isQuiet(ben);
  expect(await ben.app.alertTitles()).toEqual(["Call ended"]);
});

test("one call at a time, of either kind, and none in the decoy", async () => {
  const relays = await startRelays();
  const { phones, groupId } = await startGroup(relays, "Anna", "Ben", "Carla");
  const [anna, ben, carla] = phones as [Phone, Phone, Phone];
  await anna.app.startGroupCall(groupId);
  await hearOfCall(ben, groupId);
  await ben.app.joinGroupCall(groupId);
  await talk(anna, ben);
  await carla.app.contacts.addByOrvelId(anna.orvelId);
  await anna.app.write(carla.orvelId, "hello");
  await until(async () => (await carla.app.texts(anna.orvelId)).length === 1);
  await carla.app.startCall(anna.orvelId, "audio");
  await until(async () => (await carla.app.call.status()) === "idle");
  await ben.app.startCall(anna.orvelId, "audio");
  expect(await ben.app.call.status()).toBe("idle");
  await talk(anna, ben);

  await ben.app.setDuress(true);
  await isQuiet(ben);
});

test("who hides the IP address names none but the relay's to the others in a call", async () => {
  const { phones, groupId } = await startGroup(await startRelays(), "Anna", "Ben");
  const [anna, ben] = phones as [Phone, Phone];
  await ben.app.preferences.set("hideCallIp", false);
  await anna.app.startGroupCall(groupId);
  await hearOfCall(ben, groupId);
  await ben.app.joinGroupCall(groupId);
  await talk(anna, ben);
  const [byBen, byAnna] = [await ben.app.heardCandidates(), await anna.app.heardCandidates()];
  expect(byBen.length).toBeGreaterThan(0);
  expect(byBen.every((candidate) => candidate.includes("typ relay"))).toBe(true);
  expect(byAnna.some((candidate) => candidate.includes("typ host"))).toBe(true);
});
