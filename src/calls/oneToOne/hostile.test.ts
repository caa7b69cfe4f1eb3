/*
 * Puts the call code through invites, answers and hang-ups that come twice, too late, too often or
 * from the wrong sender. Each test begins inside an audio call between Anna and Ben, so one that
 * needs a free phone ends that call first. Invites go straight into `takeInvite` or, where opening
 * and routing matter too, through a `FakeSocket`. Results are read from the call store, the
 * signals sent and the lines in the chat. The stores outlive a test, and fresh identities keep
 * apart what is noted by contact.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { sealEnvelope } from "@/crypto/sealedSender";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { loadMessagesByChat } from "@/db/local";
import { pause } from "@/platform/time/pause";
import { countOpenTracks } from "@/platform/webrtc/index.node";
import { showAlert } from "@/runtime/services";
import { setLoggedIn, setRelaySocket } from "@/socket/relaySocket";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import type { Contact } from "@/types/contact";
import { CAP_NAMES_RECIPIENT } from "@/utils/caps";
import { toB64 } from "@/utils/encoding";
import { createPeer } from "@/webrtc/callPeer";
import { FakeSocket } from "../../../test/fakeSocket";
import { newCallKey, openCallInvite, sealCallInvite } from "../sealing";
import { noteInvited } from "./current";
import { endCall, takeHangup } from "./ending";
import { attachCallHandlers } from "./handlers";
import { acceptCall, takeInvite } from "./incoming";
import { noteCalleeOffline, startCall, takeAnswer } from "./outgoing";

/** On Anna's phone, which talks with Ben. */
let anna: Identity;
let ben: string;
let carla: string;

const ANSWER = JSON.stringify({ type: "answer", sdp: "v=0" });
/**
 * Has to follow the constant of the same name in ending.ts, which isn't exported. If it were
 * shorter than that one, the wait below would end before the old call's reset had run, and prove
 * nothing.
 */
const ENDED_SHOWN_MS = 600;

/**
 * An ended call keeps its peer until the reset 600 ms later. So `["ended", ben]` means that
 * nothing has rung since, provided it is read within that time.
 */
const stateOf = () => {
  const { status, peer } = useCall.getState();
  return [status, peer];
};
/**
 * Skips opening and signatures. Each invite needs a key of its own, because `takeInvite`
 * overwrites the key of a call that it refuses. It runs synchronously, so the state can be checked
 * right after. Passing the same `callId` again makes a repeated invite.
 */
const invite = (from: string, callId = randomUuid(), identity = anna) => {
  const callKey = newCallKey();
  takeInvite({ callId, from, media: "audio", offer: "{}", callKey, ts: Date.now() }, identity);
  return callId;
};
const linesOf = async (chatId: string) =>
  (await loadMessagesByChat(chatId)).map(({ body }) => body);

beforeEach(async () => {
  await vault.unlock("self");
  anna = createIdentity("self");
  const others = [createIdentity("self"), createIdentity("self")];
  // Where two call each other, the one with the higher ID drops its call: Anna hers to Ben.
  others.sort((one, other) => (one.orvelId < other.orvelId ? -1 : 1));
  // Ben has the lower of the two other IDs, so few attempts are needed. With Anna's ID above his,
  // `givesWay` in `takeInvite` holds whether or not her own invite has left.
  while (anna.orvelId < (others[0]?.orvelId ?? "")) anna = createIdentity("self");
  [ben, carla] = others.map(({ orvelId }) => orvelId) as [string, string];
  useIdentity.setState({ identity: anna });
  const contacts = others.map(({ orvelId, publicKeyB64 }) => ({
    orvelId,
    publicKeyB64,
    name: orvelId,
    verified: true,
    addedAt: 1,
  }));
  useContacts.setState({ contacts });

  // The call is built by hand, without `startCall`, so it needs no relay. The order counts:
  // `takeAnswer` does nothing without an active peer or outside "outgoing-ringing".
  const callId = randomUuid();
  const ignore = { onLocalStream() {}, onRemoteStream() {}, onIceCandidate() {} };
  useCall.getState().startOutgoing(ben, callId, "audio");
  useCall
    .getState()
    .setActivePeer(await createPeer("audio", { ...ignore, onConnectionStateChange() {} }));
  await takeAnswer(callId, ANSWER);
  // The connection callback above is empty and can't report that the call stands, so the status is
  // set here.
  useCall.getState().setStatus("in-call");
});
afterEach(() => {
  // The reset that follows a call's end may fall into the next test. It compares call IDs first,
  // and so leaves that test's call alone.
  endCall();
  setLoggedIn(false);
  setRelaySocket(null);
  vi.useRealTimers();
});

it("goes on when the answer comes twice, or the relay says that nobody is there", async () => {
  const { callId } = useCall.getState();
  // Both this and `noteCalleeOffline` act only in "outgoing-ringing", which the call has left.
  await takeAnswer(callId ?? "", ANSWER);
  noteCalleeOffline();
  expect(stateOf()).toEqual(["in-call", ben]);
});

it.each([
  ["was blocked", { blocked: true }],
  ["hasn't been accepted", { pending: true }],
])("doesn't ring for somebody who %s", (_, state) => {
  // During the call with Ben, Carla would be refused as busy, and the unchanged state would say
  // nothing about `callerMayRing`.
  endCall();
  const before = stateOf();
  const change = (contact: Contact) => ({ ...contact, ...(contact.orvelId === carla && state) });
  useContacts.setState(({ contacts }) => ({ contacts: contacts.map(change) }));
  invite(carla);
  expect(stateOf()).toEqual(before);
});

it("never rings for a call that was refused, however often the invite comes", async () => {
  // Refused as busy, which notes the ID as ended. The second invite with it then counts as
  // repeated, though the phone is free by that time.
  const callId = invite(carla);
  expect(stateOf()).toEqual(["in-call", ben]);
  endCall();
  invite(carla, callId);
  expect(stateOf()).toEqual(["ended", ben]);
});

it("remembers a refused call through any number of hang-ups from strangers", async () => {
  const socket = new FakeSocket("", {});
  setRelaySocket(socket.asSocket());
  attachCallHandlers();
  const callId = invite(carla);
  endCall();
  // None of these IDs is the current call's, so each goes to `noteOvertaken`. However many come,
  // they mustn't push out the refused ID, which `noteEnded` keeps.
  for (let i = 0; i < 100; i++) socket.come("call:hangup:v2", { callId: randomUuid() });
  await pause();
  invite(carla, callId);
  expect(stateOf()).toEqual(["ended", ben]);
  const overtaken = randomUuid();
  socket.come("call:hangup:v2", { callId: overtaken });
  await pause();
  invite(carla, overtaken);
  expect(stateOf()).toEqual(["ended", ben]);
});

it("rings when the one in the call begins another, and ends the old one for good", async () => {
  const { callId: oldId } = useCall.getState();
  const callId = invite(ben);
  expect(stateOf()).toEqual(["incoming-ringing", ben]);
  invite(ben, oldId ?? "");
  // Lets the old call's reset come due. It must find another call ID in the store and leave the
  // ringing call as it is.
  await new Promise((resolve) => setTimeout(resolve, ENDED_SHOWN_MS + 50));
  expect(useCall.getState()).toMatchObject({ callId, status: "incoming-ringing" });
});

it("writes one line for any number of invites, and rings for the latest alone", async () => {
  // Only the date is held still; real timers keep `expect.poll` working.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  const flood = () => Array.from({ length: 20 }, () => invite(carla)).at(-1);
  flood();
  // Of the first 20 invites, all refused as busy, one writes "declined" and starts the 10 s gap.
  // The next flood rings and is missed within that gap, so it writes nothing. After exactly 10,000
  // ms the gap is over, and the third flood gives the "missed" line.
  endCall();
  const latest = flood();
  expect(useCall.getState()).toMatchObject({ callId: latest, status: "incoming-ringing" });
  endCall("hangup");
  vi.advanceTimersByTime(10_000);
  flood();
  endCall("hangup");
  await expect
    .poll(() => linesOf(carla))
    .toEqual(["[call:declined:audio:0s]", "[call:missed:audio:0s]"]);
});

it("tells of a call that is missed right after one was declined, whatever the caller calls it", async () => {
  const socket = new FakeSocket("", {});
  setRelaySocket(socket.asSocket());
  attachCallHandlers();
  endCall();
  invite(carla);
  endCall("declined");
  // The invite is an argument, so it rings before the hang-up arrives. "declined" from a caller
  // becomes "remote_hangup", hence "missed". The line is written despite the short time, because a
  // call that the user declines doesn't start the 10 s gap.
  socket.come("call:hangup:v2", { callId: invite(carla), reason: "declined" });
  await expect
    .poll(() => linesOf(carla))
    .toEqual(["[call:declined:audio:0s]", "[call:missed:audio:0s]"]);
});

it("doesn't ring for five minutes for whoever was refused twice in one, unless the user calls them", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  const socket = new FakeSocket("", {});
  setRelaySocket(socket.asSocket());
  setLoggedIn(true);
  endCall();
  const ringsAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    const callId = invite(carla);
    const isRinging = useCall.getState().callId === callId;
    if (isRinging) endCall("declined");
    else expect(socket.payloadOf("call:hangup:v2")).toMatchObject({ callId, reason: "busy" });
    return isRinging;
  };
  // Refusals fall at 0, 61 and 120 s. The last two are 59 s apart, so quiet begins at 120 s: the
  // invites at 121 and 419 s are refused, and the one at 421 s rings.
  const rings = [0, 61_000, 59_000, 1_000, 298_000, 2_000].map(ringsAfter);
  expect(rings).toEqual([true, true, true, false, false, true]);
  expect([ringsAfter(1_000), ringsAfter(1_000)]).toEqual([true, false]);
  // `startCall` forgets the refusals before it tries to reach the relay. Without that, the quiet
  // that began a second earlier would go on.
  await startCall(carla, "audio");
  endCall();
  expect(ringsAfter(1_000)).toBe(true);
});

it("doesn't ring for five minutes for whoever rang five times in one and was never answered", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() });
  endCall();
  const ringsAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    const callId = invite(carla);
    const isRinging = useCall.getState().callId === callId;
    if (isRinging) takeHangup("hangup"); // before the user can refuse
    return isRinging;
  };
  expect([0, 15_000, 15_000, 15_000, 15_000].map(ringsAfter)).not.toContain(false);
  // At 61 s the ring from 0 s no longer counts, but those at 15, 30, 45 and 60 s make this the
  // fifth. Quiet lasts from there: 75 and 360 s are refused, 362 s rings.
  expect([1_000, 14_000, 285_000, 2_000].map(ringsAfter)).toEqual([true, false, false, true]);
  // Without a socket `acceptCall` throws "no_socket" before it forgets anything. The last ring
  // above and these four would make five in a minute, so the next one rings only because accepting
  // clears the count.
  setRelaySocket(new FakeSocket("", {}).asSocket());
  for (let i = 0; i < 4; i++) {
    invite(carla);
    await acceptCall();
    endCall();
  }
  expect(ringsAfter(0)).toBe(true);
});

it("tells the other one that its own call is dropped where both call each other", () => {
  const socket = new FakeSocket("", {});
  setRelaySocket(socket.asSocket());
  setLoggedIn(true);
  useCall.getState().startOutgoing(ben, "own call", "audio");
  invite(ben);
  expect(stateOf()).toEqual(["incoming-ringing", ben]);
  expect(socket.payloadOf("call:hangup:v2")).toMatchObject({ to: ben, callId: "own call" });
});

it.each([
  [false, "incoming-ringing"],
  [true, "outgoing-ringing"],
])("where two call each other, and the own invite has left: %s, it is %s", (hasLeft, status) => {
  useCall.getState().startOutgoing(ben, "own call", "audio");
  if (hasLeft) noteInvited("own call");
  // The comparison of IDs doesn't make Anna give way here, so `hasInvited` decides alone. Once her
  // invite has left, Ben's is refused as busy and her call goes on.
  invite(ben, randomUuid(), { ...anna, orvelId: "" }); // else Anna's call would never stand
  expect(stateOf()).toEqual([status, ben]);
});

it("says why, and opens no microphone, where the caller's changed key lets no answer leave", async () => {
  const keepsOut = (contact: Contact) => ({ ...contact, zeroTrust: contact.orvelId === carla });
  useContacts.setState(({ contacts }) => ({
    contacts: contacts.map(keepsOut),
    changedKeys: { [carla]: "another key" },
  }));
  setRelaySocket(new FakeSocket("", {}).asSocket());
  endCall();
  invite(carla);
  const told = vi.fn();
  showAlert.register((_title, text) => void told(text));
  // Compared with the count before accepting, so that tracks opened elsewhere don't matter. The
  // check for a changed key has to come before `openConnection`.
  const openBefore = countOpenTracks();
  await acceptCall();
  expect(stateOf()).toEqual(["ended", carla]);
  expect(told.mock.calls).toEqual([["chat.callZeroTrustBlockDesc"]]);
  expect(countOpenTracks()).toBe(openBefore);
});

it.each([
  ["{}", true],
  ["", false],
])("opens an invite whose offer is %j: %s", (offer, isOpened) => {
  const { publicKey: recipientPublicKey, signingSecretKey: signingKey, orvelId: from } = anna;
  // Anna is both caller and callee, and one time serves for sealing and opening, so the two cases
  // differ in the offer alone.
  const ts = Date.now();
  const { wire } = sealCallInvite({ recipientPublicKey, from, signingKey, offer, ts });
  const opened = openCallInvite(wire, anna.secretKey, () => anna.signingPublicKey, ts);
  expect(opened !== null).toBe(isOpened);
});

// The keys are given as functions because the table is built before `beforeEach` has made `anna`.
it.each<[string, boolean, () => string | undefined, string[]]>([
  ["names the callee", true, () => anna.publicKeyB64, [CAP_NAMES_RECIPIENT]],
  ["names somebody else", false, () => createIdentity("self").publicKeyB64, []],
  ["names nobody, though the caller's app does", false, () => undefined, [CAP_NAMES_RECIPIENT]],
  ["names nobody, as an older app", true, () => undefined, []],
])("an invite that %s rings: %s", async (_, rings, toKey, caps) => {
  const { orvelId, signingPublicKeyB64, signingSecretKey } = createIdentity("self");
  // Carla's entry takes over the new identity. The signing key must be the proven one: an invite
  // straight from the socket has no vouched sender, and `signingKeyOf` then ignores the other key.
  const change = (contact: Contact) => ({
    ...contact,
    ...(contact.orvelId === carla && { orvelId, provenSigningKeyB64: signingPublicKeyB64, caps }),
  });
  useContacts.setState(({ contacts }) => ({ contacts: contacts.map(change) }));
  endCall();
  const socket = new FakeSocket("", {});
  setRelaySocket(socket.asSocket());
  attachCallHandlers();
  // Put together by hand to allow a foreign `toKey` or none: `JSON.stringify` leaves out an
  // undefined one. A foreign key must already fail in `openCallInvite`, since without the
  // capability `mayBePassedOn` lets the invite through. A missing one is refused only if the
  // caller's app is known to name the callee.
  const payload = JSON.stringify({ v: 1, offer: "{}", k: toB64(newCallKey()), toKey: toKey() });
  const wire = sealEnvelope(anna.publicKey, orvelId, signingSecretKey, payload, Date.now());
  socket.come("call:invite:v2", { callId: randomUuid(), media: "audio", ...wire });
  await pause();
  expect(stateOf()).toEqual(rings ? ["incoming-ringing", orvelId] : ["ended", ben]);
});
