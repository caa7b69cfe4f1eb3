import type { Identity } from "@/crypto/identity";
import { guardProfile } from "@/db/local";
import { getSocket, isConnected, nextLogin } from "@/socket/relaySocket";
import { type CallMedia, isCallRunning, useCall } from "@/store/call";
import { isAccepted, useContacts, zeroTrustBlocks } from "@/store/contacts";
import { createAnswer, setRemoteOffer } from "@/webrtc/callPeer";
import { isAnyCallRunning } from "../running";
import type { OpenedInvite } from "../sealing";
import {
  answerNativeCall,
  takeEarlyNativeAnswer,
  takeEarlyNativeDecline,
} from "../systemCallScreen";
import { beginConnecting, emitSealedSignal, giveUpSetUp, openConnection } from "./connecting";
import {
  flushIce,
  forgetIce,
  hasEnded,
  hasInvited,
  isCurrentCall,
  keepCallKey,
  limitStatus,
  noteEnded,
} from "./current";
import {
  dropCall,
  endCall,
  failCall,
  finalizeCall,
  isWorthTelling,
  sendHangup,
  writeHistory,
} from "./ending";
import { forgetRefusals, isQuiet, noteRing } from "./refusals";
import { ring, stopRinging } from "./ringing";

/** The caller gives up after 45 s. But its timers can stand still, and its network be gone. */
const RINGING_LIMIT_MS = 60_000;
const PENDING_ACTION_LIFETIME_MS = 60_000;

export function callerMayRing(orvelId: string): boolean {
  const contact = useContacts.getState().get(orvelId);
  return contact !== undefined && isAccepted(contact);
}

interface ReceivedInvite extends OpenedInvite {
  callId: string;
  media: CallMedia;
}

export function takeInvite(invite: ReceivedInvite, identity: Identity): void {
  const { callId, from, callKey } = invite;
  const { callId: currentId, status, peer, direction } = useCall.getState();
  const isRepeated = callId === currentId || hasEnded(callId);
  const isWithCaller = peer === from && isCallRunning();
  // Both call each other: one of the two calls is enough, and it is never one that nobody has heard of.
  const givesWay = identity.orvelId > from || !hasInvited(currentId);
  const isCrossing = isWithCaller && status === "outgoing-ringing" && givesWay;
  // Nobody calls who is in a call: the caller's app was closed, or the hang-up has got lost.
  const isCallingAgain = isWithCaller && (direction === "in" || status === "in-call");
  const isRingingAgain = isCallingAgain && status === "incoming-ringing";
  if (isRepeated || !callerMayRing(from)) callKey.fill(0);
  else if (isQuiet(from) || (isAnyCallRunning() && !isCrossing && !isCallingAgain)) {
    callKey.fill(0);
    refuseAsBusy(invite);
  } else {
    if (isCrossing && currentId) sendHangup(from, currentId, "hangup"); // or it would ring there later
    if (isCrossing || isRingingAgain) dropCall();
    else if (isCallingAgain) finalizeCall("remote_hangup");
    if (!isRingingAgain) noteRing(from);
    beginRinging(invite);
  }
}

function beginRinging({ callId, from, media, offer, callKey }: ReceivedInvite): void {
  const action = takePendingAction(callId);
  forgetIce();
  useCall.getState().startIncoming(from, callId, media, offer);
  keepCallKey(callId, callKey);
  if (action === "decline" || takeEarlyNativeDecline(callId)) {
    endCall("declined");
    return;
  }
  limitStatus("incoming-ringing", RINGING_LIMIT_MS, () => endCall("no_answer"));
  if (action === "accept" && takeEarlyNativeAnswer(callId)) {
    void acceptCall().catch(() => {});
    return;
  }
  if (action === "accept") useCall.getState().setPendingAction("accept", callId); // for the screen
  ring();
}

function refuseAsBusy({ callId, from, media }: ReceivedInvite): void {
  noteEnded(callId);
  sendHangup(from, callId, "busy");
  const { peer, status } = useCall.getState();
  if (peer === from && status === "outgoing-ringing") return; // the own call to them goes on
  const outcome = { status: "declined", startedAt: Date.now(), durationS: 0 } as const;
  const call = { id: callId, contactId: from, direction: "in", media, ...outcome } as const;
  if (isWorthTelling(call)) void writeHistory(call);
}

/** An answer that was given in a notification, before the call was here. */
function takePendingAction(callId: string): "accept" | "decline" | null {
  const { pendingAction, pendingActionCallId, pendingActionAt } = useCall.getState();
  const isFresh = Date.now() - (pendingActionAt ?? 0) < PENDING_ACTION_LIFETIME_MS;
  return isFresh && pendingActionCallId === callId ? pendingAction : null;
}

/** Fails with "no_socket"; the call rings on then. */
export async function acceptCall(): Promise<void> {
  const { callId, peer, pendingOffer, status } = useCall.getState();
  if (!callId || !peer || !pendingOffer || status !== "incoming-ringing") return;
  if (!getSocket()) throw new Error("no_socket");
  beginConnecting();
  forgetRefusals(peer);
  stopRinging();
  answerNativeCall(callId);
  // No answer would ever leave.
  if (zeroTrustBlocks(peer)) return failCall("encrypt_failure", "chat.callZeroTrustBlockDesc");
  try {
    if (!(await openConnection(callId))) return;
    const { activePeer } = useCall.getState();
    if (!activePeer) return;
    await setRemoteOffer(activePeer.pc, pendingOffer);
    if (!isCurrentCall(callId)) return;
    await flushIce();
    if (!isCurrentCall(callId)) return;
    const answer = await createAnswer(activePeer.pc);
    if (!isCurrentCall(callId)) return;
    if (emitSealedSignal("answer", callId, peer, answer)) useCall.getState().setPendingOffer(null);
    else failCall("encrypt_failure", "call.failedEncrypt");
  } catch (error) {
    giveUpSetUp(callId, error);
  }
}

/** The app was closed while the call rang: its invite has been read, and doesn't come again. */
async function declineUnheard(callId: string, callerId: string): Promise<void> {
  const checkProfile = guardProfile();
  if (!isConnected()) await nextLogin();
  checkProfile();
  if (!hasEnded(callId) && callerMayRing(callerId)) sendHangup(callerId, callId, "declined");
}

/**
 * From its notification. Gives whether the call rings now; one that doesn't yet is dealt with when it
 * comes. Without a call id it is the caller's present one.
 */
export function settleCall(
  action: "accept" | "decline",
  { callId, callerId }: { callId?: string; callerId?: string },
): boolean {
  const current = useCall.getState();
  const isMeant = callId ? current.callId === callId : current.peer === callerId;
  const isRinging = current.status === "incoming-ringing" && current.pendingOffer && isMeant;
  if (isRinging && action === "decline") endCall("declined");
  else if (callId ?? (isRinging && current.callId)) {
    current.setPendingAction(action, callId ?? current.callId ?? "");
    if (action === "decline" && callId && callerId) {
      void declineUnheard(callId, callerId).catch(() => {});
    }
  }
  return Boolean(isRinging);
}
