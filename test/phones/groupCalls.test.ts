import { expect, test } from "vitest";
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
  for (const { app } of others) await until(() => app.db.getGroup(groupId));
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

const isQuiet = async ({ app }: Phone) => {
  await until(async () => (await app.groupCall.status()) === "idle");
  expect(await app.openForCalls()).toEqual({ tracks: 0, service: null });
};

test("four talk, two of whom join at once, and one of whom has no network for a minute", async () => {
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
  for (let beats = 0; beats < 3; beats++) await relays.jump(HEARTBEAT_MS);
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
  const isTold = ({ tray }: Phone) =>
    tray.items.some(({ data }) => (data as { type?: string })?.type === "group_call_channel");
  for (const phone of [anna, carla, dora]) await until(() => isTold(phone));
  await carla.app.joinGroupCall(groupId);
  await talk(ben, carla);
  await until(() => !isTold(carla));
  expect(isTold(dora)).toBe(true);
  await ben.app.hangupGroupCall();
  for (const phone of [anna, dora]) await until(() => !isTold(phone));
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

  await relays.jump(HEARTBEAT_MS);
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
