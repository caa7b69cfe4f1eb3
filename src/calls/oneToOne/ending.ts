import { randomUuid } from "@/crypto/uuid";
import { perProfile, saveCall } from "@/db/local";
import { runForProfile } from "@/db/profileWork";
import { dismissIncomingCallNotification, showMissedCallNotification } from "@/notifications/push";
import { showAlert, translate } from "@/runtime/services";
import { getSocket } from "@/socket/relaySocket";
import { type CallStatus, isCallRunning, useCall } from "@/store/call";
import { findContact, isRemovedAndBlocked, useContacts } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import type { CallRecord } from "@/types/call";
import { doubtTurnConfig } from "@/webrtc/turn";
import { setIdleAudioMode, stopInCallAudio } from "../audio";
import { stopCallService } from "../callService";
import { isUnheard } from "../reachRelay";
import { routeCallSignal } from "../signalRouter";
import { endNativeCall } from "../systemCallScreen";
import { endStatusLimit, forgetCallKey, forgetIce, hasEnded, noteEnded } from "./current";
import { noteRefusal } from "./refusals";
import { stopRinging } from "./ringing";

export type CallEndReason =
  | "hangup"
  | "declined"
  | "busy"
  | "no_answer"
  | "rtc_failure"
  | "media_refused"
  | "encrypt_failure"
  | "peer_offline";

/** Nobody wanted the call to end: what the other one is told. */
const FAILURES: ReadonlyMap<string, string> = new Map<CallEndReason, string>([
  ["rtc_failure", "call.failedMedia"],
  ["media_refused", "call.failedTheirMedia"],
  ["encrypt_failure", "call.failedMedia"],
]);

/** How long "Call ended" stands. */
const ENDED_SHOWN_MS = 600;

export function sendHangup(peerId: string, callId: string, reason: CallEndReason): void {
  const socket = getSocket();
  if (socket) routeCallSignal(socket, "call:hangup:v2", peerId, { callId, reason });
}

/** Ends the current call, and tells the other one. */
export function endCall(reason: CallEndReason = "hangup"): void {
  const { callId, peer } = useCall.getState();
  if (callId && peer && !hasEnded(callId) && !isUnheard(callId)) {
    sendHangup(peer, callId, reason);
    if (reason === "declined") noteRefusal(peer);
  }
  finalizeCall(reason);
}

/** Whoever is blocked in a call is out of it. */
useContacts.subscribe(({ contacts, get }, before) => {
  const { peer } = useCall.getState();
  if (contacts === before.contacts || !peer || !isCallRunning()) return;
  if (get(peer)?.blocked) endCall();
});

/** With one alert that says why. */
export function failCall(reason: CallEndReason, text = "call.failedMedia"): void {
  endCall(reason);
  showAlert(translate("call.failedTitle"), translate(text));
}

/** The other one has ended it, and the reason may be any text. */
export function takeHangup(reason: string): void {
  const { status, direction } = useCall.getState();
  const why = FAILURES.get(reason);
  const hadBegun = status === "connecting" || status === "outgoing-ringing"; // no answer needs to arrive
  // Nobody declines their own call.
  finalizeCall(reason === "declined" && direction === "in" ? "remote_hangup" : reason);
  if (why && hadBegun) showAlert(translate("call.failedTitle"), translate(why));
}

/** The other one knows already. A call ends once, whoever asks for it. */
export function finalizeCall(reason: string): void {
  const { callId, peer, direction, media, status, startedAt } = useCall.getState();
  if (callId && hasEnded(callId)) return;
  if (callId) noteEnded(callId);
  releaseCall();
  if (reason === "rtc_failure" || status === "connecting") doubtTurnConfig();
  if (callId && peer && direction && !isUnheard(callId)) {
    const outcome = outcomeOf(reason, status, startedAt);
    const record = { id: callId, contactId: peer, direction, media, ...outcome };
    const call = { ...record, startedAt: startedAt ?? Date.now() };
    const isTold = call.status === "declined" || isWorthTelling(call);
    // Whoever has accepted a call hasn't missed it, and the caller's "No answer" would blame the other one.
    const hasFailed = FAILURES.has(reason) && status !== "incoming-ringing";
    const isNews = call.status !== "declined"; // who declines a call knows of it
    if (isTold) writing = writeHistory(call, { hasFailed, isNews });
    if (direction === "in") {
      void settleNotifications(callId, peer, isTold && call.status === "missed" && !hasFailed);
    }
  }
  useCall.getState().setStatus("ended");
  setTimeout(() => {
    if (useCall.getState().callId === callId) useCall.getState().reset();
  }, ENDED_SHOWN_MS);
}

/** Another call takes its place: nothing tells of this one. */
export function dropCall(): void {
  const { callId } = useCall.getState();
  releaseCall();
  if (callId) noteEnded(callId);
}

/** Microphone, camera, connection, keys and services. */
function releaseCall(): void {
  const { callId, activePeer } = useCall.getState();
  endStatusLimit();
  forgetIce();
  if (callId) forgetCallKey(callId);
  stopRinging();
  stopInCallAudio();
  void setIdleAudioMode();
  stopCallService();
  activePeer?.cleanup();
  if (callId) endNativeCall(callId);
}

type Outcome = Pick<CallRecord, "status" | "durationS">;

function outcomeOf(reason: string, status: CallStatus, startedAt: number | null): Outcome {
  const isTalking = status === "in-call";
  const talkedMs = isTalking && startedAt ? Date.now() - startedAt : 0;
  const durationS = Math.max(0, Math.round(talkedMs / 1000)); // the clock may have been put back
  if (reason === "declined") return { status: "declined", durationS };
  return { status: isTalking ? "answered" : "missed", durationS };
}

const UNANSWERED_GAP_MS = 10_000;
/** By contact: when an unanswered call was last written down, epoch ms. */
const unanswered = perProfile(() => new Map<string, number>());

/** Whoever rings again and again doesn't fill the chat with it. */
export function isWorthTelling({ contactId, direction, status }: CallRecord): boolean {
  if (direction === "out" || status === "answered") return true;
  const told = unanswered();
  const now = Date.now();
  if (Math.abs(now - (told.get(contactId) ?? 0)) < UNANSWERED_GAP_MS) return false;
  told.set(contactId, now);
  return true;
}

let writing: Promise<void> = Promise.resolve();
/** That of the last call. Never fails. */
export const historyIsWritten = (): Promise<void> => writing;

/** In the list of calls, and as a line in the chat. `isNews`: the user may not know of it. */
export async function writeHistory(
  call: CallRecord,
  { hasFailed = false, isNews = true } = {},
): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  const { contactId: chatId, direction, media, durationS } = call;
  const status = hasFailed && call.status === "missed" ? "failed" : call.status;
  await runForProfile(identity.secretKey.slot, async (checkProfile) => {
    const contact = await findContact(chatId);
    checkProfile();
    if (!contact || isRemovedAndBlocked(contact)) return; // during the call, and the chat with them
    await saveCall(call).catch(() => {});
    checkProfile();
    const line = {
      id: randomUuid(),
      chatId,
      direction,
      body: `[call:${status}:${media}:${durationS}s]`,
      createdAt: Date.now(),
      type: "text",
    };
    const isUnread = isNews && direction === "in" && status !== "answered";
    await useMessages.getState().append(line, undefined, isUnread);
  }).catch(() => {});
}

async function settleNotifications(callId: string, peer: string, isMissed: boolean): Promise<void> {
  await dismissIncomingCallNotification(callId).catch(() => {});
  if (!isMissed) return;
  const contact = await findContact(peer).catch(() => null);
  await showMissedCallNotification(peer, contact?.name ?? peer, callId).catch(() => {});
}
