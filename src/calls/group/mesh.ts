/*
 * Sets up, answers and fails the audio connections of a group call, one link for each other
 * member. The usual path runs from askForLink on one phone to offerLink on the other, then back
 * through answerLink and takeAnswer, while takeIce holds or adds candidates. The link records are
 * shared state: each new attempt replaces the member's earlier link, so an attempt that has waited
 * must check that its own link is still the current one before it sends an offer or answer.
 */
import { isConnected } from "@/socket/relaySocket";
import { useGroupCall } from "@/store/groupCall";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import {
  addRemoteIce,
  type CallPeer,
  createAnswer,
  createOffer,
  createPeer,
  type LinkState,
  setRemoteAnswer,
  setRemoteOffer,
} from "@/webrtc/callPeer";
import { doubtTurnConfig, fetchTurnConfig } from "@/webrtc/turn";
import { failGroupCall } from "./ending";
import {
  allLinks,
  beginLink,
  isCurrentLink,
  isRecentLink,
  type Link,
  linkTo,
  noteConnected,
} from "./links";
import { sendToMember } from "./signals";

/**
 * Each two members of a call have a connection of their own. Whoever has none with somebody asks for it
 * with an accept; the one who is asked makes the offer.
 */

export function askForLink(callId: string, memberId: string): void {
  beginLink(memberId, "asked");
  sendToMember("group_call:accept", callId, memberId);
}

/** Somebody in the call has been heard: people who join at once know each other from here alone. */
export function meetMember(callId: string, memberId: string): void {
  const { localStream, addParticipant } = useGroupCall.getState();
  if (!localStream || !isConnected()) return;
  addParticipant(memberId);
  const link = linkTo(memberId);
  // The age counts from the beginning, also for a link that failed: one that fails after 5 s is
  // asked for again only once 20 s have passed.
  if (!link?.isConnected && !isRecentLink(link)) askForLink(callId, memberId);
}

export async function offerLink(callId: string, memberId: string): Promise<void> {
  const link = beginLink(memberId, "offering");
  try {
    const peer = await openPeer(callId, link);
    const offer = peer && (await createOffer(peer.pc));
    // No offer means that the link was replaced or closed, or the microphone is gone. That is no
    // failure of the newer link, so nothing is marked.
    if (!offer || !isCurrentLink(link)) return;
    if (!sendToMember("group_call:offer", callId, memberId, offer)) failLink(link);
  } catch {
    failLink(link);
  }
}

/** Where two offer to each other, the lower Orvel ID's offer stands. */
function isOwnOfferBetter(memberId: string): boolean {
  const link = linkTo(memberId);
  const ownId = useIdentity.getState().identity?.orvelId ?? "";
  // Both phones compare the same two IDs: if "a" and "b" offer to each other, "a" ignores the
  // offer from "b", and "b" answers. An offer that has its answer, or is 20 s old, no longer
  // stands in the way.
  return link?.step === "offering" && !link.isReadyForIce && isRecentLink(link) && ownId < memberId;
}

export async function answerLink(callId: string, memberId: string, offer: string): Promise<void> {
  if (isOwnOfferBetter(memberId)) return;
  const link = beginLink(memberId, "answering");
  try {
    const peer = await openPeer(callId, link);
    if (!peer) return;
    await setRemoteOffer(peer.pc, offer);
    // Only now, as a peer connection refuses candidates before it has a remote description.
    await takeWaitingIce(link, peer);
    const answer = isCurrentLink(link) && (await createAnswer(peer.pc));
    if (!answer || !isCurrentLink(link)) return;
    if (!sendToMember("group_call:answer", callId, memberId, answer)) failLink(link);
  } catch {
    failLink(link);
  }
}

export async function takeAnswer(memberId: string, answer: string): Promise<void> {
  const link = linkTo(memberId);
  // An answer fits only an open offer of this phone. One that comes again after the first was
  // taken is passed over.
  if (link?.step !== "offering" || !link.peer || link.isReadyForIce) return;
  const { peer } = link;
  try {
    await setRemoteAnswer(peer.pc, answer);
    await takeWaitingIce(link, peer);
  } catch {} // the next heartbeat finds no connection
}

async function takeWaitingIce(link: Link, { pc }: CallPeer): Promise<void> {
  // Set before the loop: a candidate that arrives during its waits then goes straight to the peer,
  // not into a list that nobody empties any more.
  link.isReadyForIce = true;
  for (const candidate of link.waitingIce.splice(0)) await addRemoteIce(pc, candidate);
}

export function takeIce(memberId: string, candidate: string): void {
  // The link made here only keeps the candidate. When the offer comes, beginLink hands the list on
  // to the link that replaces this one.
  const link = linkTo(memberId) ?? beginLink(memberId, "asked");
  if (link.peer && link.isReadyForIce) void addRemoteIce(link.peer.pc, candidate);
  else link.waitingIce.push(candidate);
}

/** Null when the link counts no more: nothing stays open then. */
async function openPeer(callId: string, link: Link): Promise<CallPeer | null> {
  const { memberId } = link;
  const { identity } = useIdentity.getState();
  const { hideCallIp } = usePreferences.getState();
  const config = await fetchTurnConfig(identity?.orvelId ?? "anon", hideCallIp);
  const { localStream, setParticipantStream } = useGroupCall.getState();
  if (!isCurrentLink(link) || !localStream) return null;
  // A peer can still report something after its link was replaced. Without this, an old connection
  // could change what is shown of the new one.
  const ifCurrent =
    <Value>(react: (value: Value) => void) =>
    (value: Value) => {
      if (isCurrentLink(link)) react(value);
    };
  const peer = await createPeer(
    "audio",
    {
      onLocalStream: () => {},
      onRemoteStream: ifCurrent((stream) => setParticipantStream(memberId, stream)),
      onIceCandidate: ifCurrent((candidate) => {
        sendToMember("group_call:ice", callId, memberId, candidate);
      }),
      onConnectionStateChange: ifCurrent((state) => followState(link, state)),
    },
    config,
    localStream,
  );
  // The link doesn't hold this peer yet, so whoever replaced or closed the link couldn't clean it
  // up. It has to be done here.
  if (!isCurrentLink(link)) {
    peer.cleanup();
    return null;
  }
  link.peer = peer;
  return peer;
}

function followState(link: Link, state: LinkState): void {
  if (state === "connected") {
    const { setParticipantConnected, setStatus } = useGroupCall.getState();
    noteConnected(link);
    setParticipantConnected(link.memberId, true);
    setStatus("in-call");
  } else failLink(link);
}

/** The member stays in the call, and can be reached later. Whoever reaches nobody has no call. */
function failLink(link: Link): void {
  // The newer link must not be marked as failed for an older one, whose peer was cleaned up when
  // it was replaced.
  if (!isCurrentLink(link)) return;
  const { peer } = link;
  // The failed link stays in the map: the check below counts it, and its age holds back the next
  // request.
  Object.assign(link, { step: "failed", peer: null, isConnected: false } satisfies Partial<Link>);
  peer?.cleanup();
  doubtTurnConfig();
  const { status, setParticipantConnected } = useGroupCall.getState();
  setParticipantConnected(link.memberId, false);
  // With links "failed", "failed" and "asked" the call goes on connecting. It fails when the third
  // one does, but not if it was "in-call" before.
  const isHopeless = allLinks().every(({ step }) => step === "failed");
  if (isHopeless && status === "connecting") failGroupCall("call.failedTitle", "call.failedMedia");
}
