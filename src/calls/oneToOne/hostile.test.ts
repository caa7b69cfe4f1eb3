import { afterEach, beforeEach, expect, it } from "vitest";
import { createIdentity, type Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { vault } from "@/crypto/vault";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { createPeer } from "@/webrtc/callPeer";
import { newCallKey } from "../sealing";
import { endCall } from "./ending";
import { takeInvite } from "./incoming";
import { noteCalleeOffline, takeAnswer } from "./outgoing";

/** On Anna's phone, which talks with Ben. */
let anna: Identity;
let ben: string;
let carla: string;

const ANSWER = JSON.stringify({ type: "answer", sdp: "v=0" });
const ENDED_SHOWN_MS = 600;

const stateOf = () => {
  const { status, peer } = useCall.getState();
  return [status, peer];
};
const invite = (from: string, callId = randomUuid()) => {
  const callKey = newCallKey();
  takeInvite({ callId, from, media: "audio", offer: "{}", callKey, ts: Date.now() }, anna);
  return callId;
};

beforeEach(async () => {
  await vault.unlock("self");
  anna = createIdentity("self");
  const others = [createIdentity("self"), createIdentity("self")];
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

  const callId = randomUuid();
  const ignore = { onLocalStream() {}, onRemoteStream() {}, onIceCandidate() {} };
  useCall.getState().startOutgoing(ben, callId, "audio");
  useCall
    .getState()
    .setActivePeer(await createPeer("audio", { ...ignore, onConnectionStateChange() {} }));
  await takeAnswer(callId, ANSWER);
  useCall.getState().setStatus("in-call");
});
afterEach(() => endCall());

it("goes on when the answer comes twice, or the relay says that nobody is there", async () => {
  const { callId } = useCall.getState();
  await takeAnswer(callId ?? "", ANSWER);
  noteCalleeOffline();
  expect(stateOf()).toEqual(["in-call", ben]);
});

it("never rings for a call that was refused, however often the invite comes", async () => {
  const callId = invite(carla);
  expect(stateOf()).toEqual(["in-call", ben]);
  endCall();
  invite(carla, callId);
  expect(stateOf()).toEqual(["ended", ben]);
});

it("rings when the one in the call begins another, and ends the old one for good", async () => {
  const { callId: oldId } = useCall.getState();
  const callId = invite(ben);
  expect(stateOf()).toEqual(["incoming-ringing", ben]);
  invite(ben, oldId ?? "");
  await new Promise((resolve) => setTimeout(resolve, ENDED_SHOWN_MS + 50));
  expect(useCall.getState()).toMatchObject({ callId, status: "incoming-ringing" });
});
