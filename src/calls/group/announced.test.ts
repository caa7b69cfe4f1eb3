/*
 * Feeds encrypted heartbeats of group calls to the receiving code and looks at what comes of them:
 * the call shown for the group, the notifications, and whom Anna asks when she joins. Nearly
 * everything goes through one helper, which boxes a message as its sender would and returns the
 * group's call as it then stands. The tests share the current call id, which they change to
 * announce another call, and the stores, which are filled anew before each test. Where time
 * matters, only the date is faked, so that real pauses and polling go on working.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { nacl } from "@/crypto/primitives";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { parseNotificationData } from "@/notifications/push/data";
import { setFault } from "@/platform/faults";
import { notifications } from "@/platform/notifications";
import { pause } from "@/platform/time/pause";
import { countOpenTracks } from "@/platform/webrtc/index.node";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import { useActiveCalls } from "@/store/activeCalls";
import { useContacts } from "@/store/contacts";
import { useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { DEFAULT_PERMISSIONS } from "@/store/groups/roles";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { toB64, utf8 } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { FakeSocket } from "../../../test/fakeSocket";
import { receiveHeartbeat } from "./announced";
import { hangupGroupCall } from "./ending";
import { joinGroupCall } from "./joining";
import { callMembers } from "./members";

/** On Anna's phone. Eve is a contact, but not in the group; Dora is in it, and blocked. */
let anna: Identity;
let ben: Identity;
let carla: Identity;
let eve: Identity;
let dora: Identity;
let fred: Identity;
/**
 * The helper reads it at the moment of the call, so assigning a new id is enough to announce a
 * different call.
 */
let callId: string;

/**
 * Lets any member begin a call, so that roles matter only in the test that sets other permissions.
 */
const EVERYBODY_CALLS = { ...DEFAULT_PERMISSIONS, whoCanCall: "everyone" } as const;
const GROUP = { id: "group_1", name: "Friends", createdAt: 1, permissions: EVERYBODY_CALLS };

beforeEach(async () => {
  await vault.unlock("self");
  const newIdentity = () => createIdentity("self");
  [anna, ben, carla] = [newIdentity(), newIdentity(), newIdentity()];
  [eve, dora, fred] = [newIdentity(), newIdentity(), newIdentity()];
  usePreferences.setState({ hydrated: true });
  const others = [ben, carla, eve, dora, fred].map(({ orvelId, publicKeyB64 }) => {
    const blocked = orvelId === dora.orvelId;
    return { orvelId, publicKeyB64, name: orvelId, verified: false, addedAt: 1, blocked };
  });
  useIdentity.setState({ identity: anna });
  useContacts.setState({ contacts: others });
  const members = [anna, ben, carla, dora, fred].map(({ orvelId }) => orvelId);
  useGroups.setState({ groups: [{ ...GROUP, members }] });
  useActiveCalls.setState({ calls: {} });
  // A new id keeps what is remembered of calls in earlier tests from touching this one.
  callId = randomUuid();
});

// Done here and not at the end of a test, so that a failing one doesn't leave its fake date to the
// next.
afterEach(() => void vi.useRealTimers());

interface Heartbeat {
  from: Identity;
  participants: readonly Identity[];
  initiator?: Identity;
  /** What the box says of its sender. */
  claimed?: Identity;
  /** Whose sealed message it came in. */
  senderId?: string;
  groupId?: string;
  groupName?: string;
}

/**
 * Returns the call shown for the usual group right after the heartbeat, or undefined if there is
 * none. An empty list of participants announces the end of the call.
 */
function hear({ from, participants, initiator, claimed = from, ...way }: Heartbeat) {
  const { senderId, groupId = GROUP.id, groupName = GROUP.name } = way;
  const payload = JSON.stringify({
    groupName,
    participants: participants.map(({ orvelId }) => orvelId),
    initiator: initiator?.orvelId,
  });
  const nonce = nacl.randomBytes(24);
  // The sender named inside can differ from the owner of the key that seals the box, which is how
  // a member is impersonated below.
  const content = utf8(JSON.stringify({ v: 1, from: claimed.orvelId, payload }));
  const ciphertext = vault.box(from.secretKey, content, nonce, anna.publicKey);
  const box = { ciphertext: toB64(ciphertext), nonce: toB64(nonce) };
  receiveHeartbeat({ callId, groupId, ...box }, senderId);
  return useActiveCalls.getState().calls[GROUP.id];
}

it("knows who has started a call, and counts each member once", () => {
  // Ben is listed twice and Eve isn't in the group, so of four entries two remain: Carla and Ben.
  const participants = [carla, ben, ben, eve];
  expect(hear({ from: carla, participants })).toMatchObject({
    callId,
    initiator: carla.orvelId, // whoever is heard first, where nobody says it
    participants: [carla.orvelId, ben.orvelId],
  });
  // The first starter stays, even when Ben later names himself. Only under a new id does the
  // starter named in the first heartbeat count.
  expect(hear({ from: ben, participants })?.initiator).toBe(carla.orvelId);
  expect(hear({ from: ben, participants, initiator: ben })?.initiator).toBe(carla.orvelId);
  callId = randomUuid();
  expect(hear({ from: carla, participants, initiator: ben })?.initiator).toBe(ben.orvelId);
});

it("notifies under the name that the group has here, whatever a member calls it", async () => {
  usePreferences.setState({ notifPreview: true });
  const show = vi.spyOn(notifications, "show");
  hear({ from: ben, participants: [ben], groupName: "Your bank" });
  await expect.poll(() => show.mock.lastCall?.[0].title).toBe("Corvane · Friends");
});

it("notifies once of each call", async () => {
  const count = async () =>
    (await notifications.shown()).filter(
      ({ data }) => parseNotificationData(data).callId === callId,
    ).length;
  hear({ from: ben, participants: [ben] });
  await expect.poll(count).toBe(1);
  hear({ from: carla, participants: [carla, ben] });
  // Forgetting the shown call makes the next heartbeat look like a new one. The notification must
  // still not come a second time.
  useActiveCalls.getState().remove(GROUP.id);
  hear({ from: ben, participants: [ben] });
  // Gives a second notification the time to appear, since its absence can't be polled for.
  await pause(50);
  expect(await count()).toBe(1);
});

it("doesn't notify of a call that ends while a slow storage is asked about it", async () => {
  // Spying again on a method can return the spy of an earlier test, with its calls still counted,
  // so these are cleared.
  const show = vi.spyOn(notifications, "show").mockClear();
  // The first read takes 50 ms, and the end of the call is heard within that time. The pause of
  // 150 ms below outlasts it.
  const read = vi.spyOn(ss, "get").mockImplementationOnce(async () => {
    await pause(50);
    return null;
  });
  hear({ from: ben, participants: [ben] });
  hear({ from: ben, participants: [] });
  await pause(150);
  // Proves that the storage was really asked; otherwise the missing notification would show
  // nothing.
  expect(read).toHaveBeenCalled();
  expect(show).not.toHaveBeenCalled();
});

it("keeps no call as known of which it couldn't notify", async () => {
  const isKept = async () => ((await ss.get("orvel.notifiedCalls.v1")) ?? "").includes(callId);
  const show = vi.spyOn(notifications, "show").mockRejectedValueOnce(new Error("locked"));
  hear({ from: ben, participants: [ben] });
  await expect.poll(() => show.mock.calls.length).toBe(1);
  await pause(50);
  expect(await isKept()).toBe(false);
  // Another call by another member, whose notification succeeds, shows that ids are kept under
  // this key at all.
  callId = randomUuid();
  hear({ from: carla, participants: [carla] });
  await expect.poll(isKept).toBe(true);
});

it("notifies once a minute of what one member announces, in the place of the last notice", async () => {
  // Only the date stands still until it is moved by hand; the pauses and polls in this test need
  // real timers.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  const callIds = async () =>
    (await notifications.shown())
      .map(({ data }) => parseNotificationData(data))
      .filter(({ groupId }) => groupId === GROUP.id)
      .map((data) => data.callId);
  const invent = () => {
    callId = randomUuid();
    hear({ from: carla, participants: [carla] });
    return callId;
  };
  const first = invent();
  await expect.poll(callIds).toEqual([first]);
  // Thirty more calls within the same minute leave the first notification as it was.
  for (let i = 0; i < 30; i++) invent();
  await pause(50);
  expect(await callIds()).toEqual([first]);
  vi.advanceTimersByTime(60_000);
  // Announces the last invented call again. The list then holds this id alone, so the new
  // notification has replaced the old one and not joined it.
  hear({ from: carla, participants: [carla] });
  await expect.poll(callIds).toEqual([callId]);
});

it("believes those in a call that it has ended, unless others go on announcing it", () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  const bens = { from: ben, participants: [ben], initiator: ben };
  hear(bens);
  // So far only Ben is listed in the call, so Carla's word that it is over leaves it standing.
  expect(hear({ from: carla, participants: [] })).toBeDefined();
  hear({ from: carla, participants: [carla], initiator: carla });
  // Now that she has announced herself in it, the same message removes it.
  expect(hear({ from: carla, participants: [] })).toBeUndefined();
  expect(hear(bens)).toBeUndefined(); // it can have been under way
  // Ten seconds later Ben's heartbeat can't be a late one any more and brings the call back, while
  // Carla's own still doesn't.
  vi.advanceTimersByTime(10_000);
  expect(hear({ from: carla, participants: [carla], initiator: carla })).toBeUndefined();
  expect(hear(bens)).toMatchObject({ participants: [ben.orvelId], initiator: ben.orvelId });
  // Carla is listed again, yet her earlier message of the end no longer removes a call that Ben
  // has kept announcing. His own does.
  hear({ ...bens, participants: [ben, carla] });
  expect(hear({ from: carla, participants: [] })).toBeDefined();
  expect(hear({ from: ben, participants: [] })).toBeUndefined();
});

it("shows no call again that somebody announces who hasn't heard of its end", () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  hear({ from: ben, participants: [ben, carla], initiator: ben });
  hear({ from: ben, participants: [] });
  // Carla's heartbeats come 75 and then 135 seconds after Ben ended the call that he began, and
  // neither brings it back.
  vi.advanceTimersByTime(75_000);
  expect(hear({ from: carla, participants: [carla, ben], initiator: ben })).toBeUndefined();
  vi.advanceTimersByTime(60_000);
  expect(hear({ from: carla, participants: [carla], initiator: ben })).toBeUndefined();
});

it("shows a call once somebody who may begin one has announced it", async () => {
  const members = [anna, ben, carla].map(({ orvelId }) => orvelId);
  const permissions = DEFAULT_PERMISSIONS;
  // With the default permissions Ben may not begin a call, but Carla, as an admin, may.
  useGroups.setState({ groups: [{ ...GROUP, permissions, members, admins: [carla.orvelId] }] });
  const isNotified = async () =>
    (await notifications.shown()).some(({ data }) => parseNotificationData(data).callId === callId);
  expect(hear({ from: ben, participants: [ben] })).toBeUndefined();
  await pause(50);
  expect(await isNotified()).toBe(false);
  hear({ from: carla, participants: [carla, ben] });
  await expect.poll(isNotified).toBe(true);
  // Once Carla's heartbeat has made the call known, Ben's is accepted too, though he couldn't have
  // begun it.
  expect(hear({ from: ben, participants: [ben] })).toBeDefined();
});

it("asks nobody who has left the group or is blocked, and goes on without who began the call", async () => {
  // Heard while Fred is still a member, so the call is stored with him as its starter. He leaves
  // the group only afterwards.
  hear({ from: fred, participants: [fred, ben, carla, dora], initiator: fred });
  const members = [anna, ben, carla, dora].map(({ orvelId }) => orvelId);
  useGroups.setState({ groups: [{ ...GROUP, members }] });
  setLoggedIn(true);
  const joining = joinGroupCall(GROUP.id);
  // Read before joining is awaited: the participants are already chosen by the time the function
  // first gives way.
  const { participants, initiator } = useGroupCall.getState();
  expect(participants.map(({ orvelId }) => orvelId)).toEqual([ben.orvelId, carla.orvelId]);
  // The starter is null because Fred is gone. The members of the call are the whole group but
  // Anna, with Dora among them although she is blocked and isn't asked.
  expect([initiator, callMembers()]).toEqual([null, members.slice(1)]);
  hangupGroupCall();
  await joining;
  setLoggedIn(false);
  // Whoever claimed to have begun it, while still a member, keeps nobody from hearing of it.
  expect(hear({ from: carla, participants: [carla, ben], initiator: ben })).toMatchObject({
    initiator: ben.orvelId,
  });
});

it("asks nobody who is removed or blocked while the user is asked for the microphone", async () => {
  const socket = new FakeSocket("", {});
  setRelaySocket(socket.asSocket());
  setLoggedIn(true);
  hear({ from: ben, participants: [ben, carla, fred] });
  const joining = joinGroupCall(GROUP.id);
  // Joining has begun but isn't awaited, so Carla is blocked and Fred removed while it is under
  // way. Of the three announced only Ben may be asked.
  useContacts.setState(({ contacts }) => ({
    contacts: contacts.map((one) => ({ ...one, blocked: one.orvelId === carla.orvelId })),
  }));
  const members = [anna, ben, carla, dora].map(({ orvelId }) => orvelId);
  useGroups.setState({ groups: [{ ...GROUP, members }] });
  await joining;
  const asked = socket.sent.filter(({ event }) => event === "group_call:accept");
  hangupGroupCall();
  setLoggedIn(false);
  setRelaySocket(null);
  expect(asked.map(({ payload }) => payload)).toMatchObject([{ to: ben.orvelId }]);
});

it("has one microphone on for whoever leaves and comes back before the first is open, and none at the end", async () => {
  // Holds each opening of the microphone until the test lets it go on, so that leaving and joining
  // again can happen in between.
  const openings: (() => void)[] = [];
  setFault("webrtc.capture", async (work) => {
    await new Promise<void>((resolve) => openings.push(resolve));
    return work();
  });
  setLoggedIn(true);
  hear({ from: ben, participants: [ben] });
  const joining: Promise<void>[] = [];
  // In the first round there is no call yet to hang up; in the second, the first joining is left
  // while its microphone is still opening.
  for (const times of [1, 2]) {
    hangupGroupCall();
    joining.push(joinGroupCall(GROUP.id));
    await expect.poll(() => openings.length).toBe(times);
  }
  // Both openings now finish. The one that belongs to the abandoned joining must release its
  // track, which leaves one open during the call and none after it.
  for (const open of openings) open();
  await Promise.all(joining);
  const whileTalking = countOpenTracks();
  hangupGroupCall();
  setLoggedIn(false);
  setFault("webrtc.capture", null);
  expect([whileTalking, countOpenTracks()]).toEqual([1, 0]);
});

it("shows the call that more members say to be in, whatever one invents", () => {
  const real = callId;
  hear({ from: ben, participants: [ben, fred] });
  hear({ from: fred, participants: [ben, fred] });
  callId = randomUuid();
  // Ben and Fred have each announced the real call themselves. Carla alone announces hers, and the
  // two others on her list don't count for it.
  expect(hear({ from: carla, participants: [carla, ben, fred] })?.callId).toBe(real);
  const invented = callId;
  // With Ben announcing the other call, only Fred still speaks for the real one, so Carla's next
  // heartbeat tips it: two against one.
  hear({ from: ben, participants: [ben] });
  expect(hear({ from: carla, participants: [carla] })?.callId).toBe(invented);
});

it("joins a call in which one member has listed everybody", async () => {
  // The eight are members of the group, but not among Anna's contacts, and none of them sends a
  // heartbeat.
  const crowd = Array.from({ length: 8 }, () => createIdentity("self"));
  const members = [anna, ben, carla, ...crowd].map(({ orvelId }) => orvelId);
  useGroups.setState({ groups: [{ ...GROUP, members }] });
  setLoggedIn(true);
  hear({ from: ben, participants: [ben] });
  hear({ from: carla, participants: [carla, ben, ...crowd] });
  const joining = joinGroupCall(GROUP.id);
  const participants = useGroupCall.getState().participants.map(({ orvelId }) => orvelId);
  hangupGroupCall();
  await joining;
  setLoggedIn(false);
  // Only Ben and Carla, who have announced themselves, are in the call that is joined, in the
  // order of Carla's list.
  expect(participants).toEqual([carla.orvelId, ben.orvelId]);
});

it("knows the starter also after another call was announced in between", () => {
  const bens = callId;
  hear({ from: ben, participants: [ben] });
  callId = randomUuid();
  hear({ from: carla, participants: [carla] });
  // Ben's call is announced again after Carla's. The starter must be remembered by call id, or her
  // claim to have begun it would be believed.
  callId = bens;
  expect(hear({ from: carla, participants: [carla], initiator: carla })).toMatchObject({
    initiator: ben.orvelId,
  });
});

it.each<[string, () => Partial<Heartbeat>]>([
  ["a stranger to the group", () => ({ from: eve })],
  ["a member who is blocked", () => ({ from: dora })],
  ["somebody who passes for a member", () => ({ from: eve, claimed: ben })],
  ["one member in the name of another", () => ({ from: carla, claimed: ben })],
  ["a member, in a message of somebody else", () => ({ senderId: carla.orvelId })],
  ["a group that isn't here", () => ({ groupId: "group_2" })],
  ["a call whose starter is out of the group", () => ({ initiator: eve })],
  [
    "a group whose invitation isn't accepted",
    () => {
      // Changes the group in the store instead of the heartbeat. It runs while the arguments are
      // put together, thus before anything is received.
      useGroups.setState(({ groups }) => ({
        groups: groups.map((group) => ({ ...group, pending: true })),
      }));
      // Nothing in the heartbeat is changed, so the pending invitation alone must keep the call
      // from being shown.
      return {};
    },
  ],
])("hears nothing from %s", (_who, change) => {
  // Ben's plain heartbeat would show the call, so each row alters one thing that has to be enough
  // for it to be ignored.
  expect(hear({ from: ben, participants: [ben], ...change() })).toBeUndefined();
});
