import { relayNow } from "@/net/relayClock";
import { getSocket } from "@/socket/relaySocket";
import { useCall } from "@/store/call";
import { useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { CAP_NAMES_RECIPIENT, contactHasCap } from "@/utils/caps";
import { tryFromB64 } from "@/utils/encoding";
import { isText } from "@/utils/json";
import { openCallInvite, openWithCallKey } from "../sealing";
import {
  type CallSignal,
  type CallSignalEvent,
  type CallSignalHandler,
  mediaOf,
  onCallSignal,
} from "../signalRouter";
import { isCurrentCall, keyOfCall, noteOvertaken, takeIce } from "./current";
import { takeHangup } from "./ending";
import { takeInvite } from "./incoming";
import { takeAnswer } from "./outgoing";

/**
 * What other phones say about a call. On the plain way nobody vouches for the sender: an invite is
 * signed, and what follows is sealed with the key that it brought.
 */

const KEY_BYTES = 32;

/**
 * A relay can name a false signing key for a contact. Outside the contact's own messages only one
 * counts under which something has been read.
 */
function signingKeyOf(orvelId: string, isSealed: boolean): Uint8Array | null {
  const contact = useContacts.getState().get(orvelId);
  const key = isSealed ? contact?.signingPublicKeyB64 : contact?.provenSigningKeyB64;
  return tryFromB64(key, KEY_BYTES);
}

/** The caller's app names whom it calls, and this invite doesn't. */
const mayBePassedOn = ({ from, namesCallee }: { from: string; namesCallee: boolean }): boolean =>
  !namesCallee && contactHasCap(useContacts.getState().get(from), CAP_NAMES_RECIPIENT);

function receiveInvite(signal: CallSignal, senderId?: string): void {
  const { callId, media, ciphertext, nonce, epk } = signal;
  const { identity } = useIdentity.getState();
  if (!identity || !isText(callId)) return;
  if (!isText(ciphertext) || !isText(nonce) || !isText(epk)) return;
  const keyOf = (orvelId: string) => signingKeyOf(orvelId, senderId === orvelId);
  const invite = openCallInvite({ ciphertext, nonce, epk }, identity.secretKey, keyOf, relayNow());
  if (!invite || (senderId === undefined ? mayBePassedOn(invite) : senderId !== invite.from))
    return;
  takeInvite({ ...invite, callId, media: mediaOf(media) }, identity);
}

/** What belongs to the current call and opens with its key. */
const receiveKeyed =
  (take: (callId: string, text: string) => void): CallSignalHandler =>
  ({ callId, ciphertext, nonce }, senderId) => {
    if (!isText(callId) || !isText(ciphertext) || !isText(nonce) || !isCurrentCall(callId)) return;
    if (senderId !== undefined && senderId !== useCall.getState().peer) return;
    const key = keyOfCall(callId);
    const text = key && openWithCallKey(key, { ciphertext, nonce });
    if (text) take(callId, text);
  };

function receiveHangup({ callId, reason }: CallSignal, senderId?: string): void {
  if (!isText(callId)) return;
  const isOfPeer = senderId === undefined || senderId === useCall.getState().peer;
  // It can overtake its invite, which then must not ring.
  if (!isCurrentCall(callId)) noteOvertaken(callId);
  else if (isOfPeer) takeHangup(isText(reason) ? reason : "remote_hangup");
}

const HANDLERS: readonly (readonly [CallSignalEvent, CallSignalHandler])[] = [
  ["call:invite:v2", receiveInvite],
  ["call:answer:v2", receiveKeyed((callId, answer) => void takeAnswer(callId, answer))],
  ["call:ice:v2", receiveKeyed((_callId, candidate) => takeIce(candidate))],
  ["call:hangup:v2", receiveHangup],
];

/** To the present relay socket. May be called again at any time. */
export function attachCallHandlers(): void {
  const socket = getSocket();
  if (!socket) return;
  for (const [event, handler] of HANDLERS) {
    socket.off(event);
    onCallSignal(socket, event, handler);
  }
}
