/*
 * Connects the relay socket's group call events to the code that acts on them. Signals about the
 * present call pass through ofMember, which checks call, microphone and sender before it hands
 * over the opened payload. Heartbeats go straight to receiveHeartbeat, as they also tell of other
 * calls. Attaching registers the handlers and starts the timer that prunes active calls and drops
 * silent members.
 */
import { dismissSilentGroupCalls } from "@/notifications/push";
import { getSocket } from "@/socket/relaySocket";
import { useActiveCalls } from "@/store/activeCalls";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { isText } from "@/utils/json";
import { type CallSignalEvent, type CallSignalHandler, onCallSignal } from "../signalRouter";
import { receiveHeartbeat } from "./announced";
import { dropSilent } from "./company";
import { loseMember } from "./ending";
import { closeLink } from "./links";
import { callMembers } from "./members";
import { goOverIfAsked } from "./merging";
import { answerLink, offerLink, takeAnswer, takeIce } from "./mesh";
import { openSignal } from "./signals";

const PRUNE_MS = 10_000;

/** What a member of the present call says. Nothing counts before the own microphone is open. */
const ofMember =
  (take: (callId: string, memberId: string, payload: string) => void): CallSignalHandler =>
  (signal, senderId) => {
    const { callId, localStream } = useGroupCall.getState();
    // The text check matters as well: the store may hold no call ID, and a signal without one must
    // not match that.
    if (!isText(signal.callId) || signal.callId !== callId) return;
    if (!localStream || !isGroupCallRunning()) return;
    const opened = openSignal(signal, callMembers(), senderId);
    if (opened) take(callId, opened.from, opened.payload);
  };

const addParticipant = (memberId: string) => useGroupCall.getState().addParticipant(memberId);

const takeOffer = ofMember((callId, memberId, offer) => {
  addParticipant(memberId);
  void answerLink(callId, memberId, offer);
});

/**
 * A decline only closes the link to its sender, while a hangup goes to loseMember, which also ends
 * the call here if the initiator sent it.
 */
const HANDLERS: readonly (readonly [CallSignalEvent, CallSignalHandler])[] = [
  [
    "group_call:accept",
    ofMember((callId, memberId) => {
      addParticipant(memberId);
      void offerLink(callId, memberId);
    }),
  ],
  ["group_call:decline", ofMember((_callId, memberId) => closeLink(memberId))],
  [
    "group_call:offer",
    (signal, senderId) => {
      // Has to run before takeOffer, which reads the store afresh: if the present call changes
      // here, the offer is measured against the new one.
      if (openSignal(signal, callMembers(), senderId)) goOverIfAsked(String(signal.callId));
      return takeOffer(signal, senderId);
    },
  ],
  ["group_call:answer", ofMember((_callId, memberId, answer) => void takeAnswer(memberId, answer))],
  ["group_call:ice", ofMember((_callId, memberId, candidate) => takeIce(memberId, candidate))],
  ["group_call:hangup", ofMember((_callId, memberId) => loseMember(memberId))],
  ["group_call:channel", receiveHeartbeat],
];

let pruning: ReturnType<typeof setInterval> | undefined;

/** To the present relay socket. May be called again at any time. */
export function attachGroupCallHandlers(): void {
  const socket = getSocket();
  if (!socket) return;
  // A repeated attach replaces the timer instead of adding a second one.
  clearInterval(pruning);
  pruning = setInterval(() => {
    useActiveCalls.getState().prune(Date.now());
    dropSilent();
  }, PRUNE_MS);
  dismissSilentGroupCalls();
  for (const [event, handler] of HANDLERS) {
    // Without this, attaching twice to the same socket would handle each signal twice.
    socket.off(event);
    onCallSignal(socket, event, handler);
  }
}
