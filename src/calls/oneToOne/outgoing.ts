import { randomUuid } from "@/crypto/uuid";
import { relayNow } from "@/net/relayClock";
import { showAlert, translate } from "@/runtime/services";
import { getSocket } from "@/socket/relaySocket";
import { type CallMedia, useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { isDuress } from "@/store/shownData";
import { CAP_MAILBOX_LIST, contactHasCap } from "@/utils/caps";
import { createOffer, setRemoteAnswer } from "@/webrtc/callPeer";
import { publicKeyOf } from "../publicKeyOf";
import { reachRelayFor } from "../reachRelay";
import { showRunningCall } from "../running";
import { newCallKey, sealCallInvite } from "../sealing";
import { routeCallSignal } from "../signalRouter";
import { beginConnecting, giveUpSetUp, openConnection } from "./connecting";
import {
  flushIce,
  forgetIce,
  isCurrentCall,
  keepCallKey,
  keyOfCall,
  limitStatus,
  noteInvited,
} from "./current";
import { dropCall, endCall, failCall } from "./ending";
import { forgetRefusals } from "./refusals";

const RING_LIMIT_MS = 45_000;

/**
 * Rings a contact, as soon as there is a connection. Fails with "not_connected" when none comes: nothing is
 * left of the call then. Whatever happens later ends it, and the user is told.
 */
export async function startCall(contactId: string, media: CallMedia): Promise<void> {
  if (showRunningCall()) return;
  if (isDuress()) throw new Error("not_connected");
  const callId = randomUuid();
  forgetIce();
  forgetRefusals(contactId);
  useCall.getState().startOutgoing(contactId, callId, media);
  const isReached = await reachRelayFor(callId);
  if (!isCurrentCall(callId)) return;
  if (!isReached) {
    dropCall();
    useCall.getState().reset();
    throw new Error("not_connected");
  }
  const canSeal = publicKeyOf(contactId) !== null && useIdentity.getState().identity !== null;
  if (canSeal) keepCallKey(callId, newCallKey());
  try {
    if (!(await openConnection(callId))) return;
    const { activePeer } = useCall.getState();
    if (!activePeer) return;
    const offer = await createOffer(activePeer.pc);
    if (!isCurrentCall(callId)) return;
    if (!canSeal) return failCall("encrypt_failure", "call.failedNoSealed");
    if (!sendInvite(contactId, callId, media, offer)) {
      return failCall("encrypt_failure", "call.failedEncrypt");
    }
    noteInvited(callId);
    limitStatus("outgoing-ringing", RING_LIMIT_MS, () => endUnanswered(contactId));
  } catch (error) {
    giveUpSetUp(callId, error);
  }
}

/** The phone of somebody who hasn't accepted the caller yet doesn't ring, and says nothing of it. */
function endUnanswered(contactId: string): void {
  endCall("no_answer");
  const contact = useContacts.getState().get(contactId);
  // Neither comes before they have accepted, but for those on another relay. A backup keeps the second.
  if (!contact || contact.provenSigningKeyB64 || contactHasCap(contact, CAP_MAILBOX_LIST)) return;
  const { name } = contact;
  showAlert(translate("call.unansweredTitle"), translate("call.mayNotHaveAccepted", { name }));
}

function sendInvite(contactId: string, callId: string, media: CallMedia, offer: string): boolean {
  const socket = getSocket();
  const { identity } = useIdentity.getState();
  const recipientPublicKey = publicKeyOf(contactId);
  const callKey = keyOfCall(callId);
  if (!socket || !identity || !recipientPublicKey || !callKey) return false;
  const { wire } = sealCallInvite({
    recipientPublicKey,
    from: identity.orvelId,
    signingKey: identity.signingSecretKey,
    offer,
    ts: relayNow(),
    callKey,
  });
  return routeCallSignal(socket, "call:invite:v2", contactId, { callId, media, ...wire });
}

/** The relay doesn't say which call it means: one that somebody has taken goes on. */
export function noteCalleeOffline(): void {
  if (useCall.getState().status === "outgoing-ringing") endCall("peer_offline");
}

/** Only the first one: a call that has its answer fails at another. */
export async function takeAnswer(callId: string, answer: string): Promise<void> {
  const { activePeer, status } = useCall.getState();
  if (!activePeer || !isCurrentCall(callId) || status !== "outgoing-ringing") return;
  beginConnecting();
  try {
    await setRemoteAnswer(activePeer.pc, answer);
    if (isCurrentCall(callId)) await flushIce();
  } catch (error) {
    giveUpSetUp(callId, error);
  }
}
