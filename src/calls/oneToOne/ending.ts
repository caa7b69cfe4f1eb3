import { randomUuid } from "@/crypto/uuid";
import { saveCall } from "@/db/local";
import { dismissIncomingCallNotification, showMissedCallNotification } from "@/notifications/push";
import { runForProfile } from "@/runtime/profileWork";
import { showAlert, translate } from "@/runtime/services";
import { getSocket } from "@/socket/relaySocket";
import { type CallMedia, useCall } from "@/store/call";
import { findContact } from "@/store/contacts";
import { useIdentity } from "@/store/identity";
import { useMessages } from "@/store/messages";
import type { CallRecord } from "@/types/call";
import { setIdleAudioMode, stopInCallAudio } from "../audio";
import { stopCallService } from "../callService";
import { routeCallSignal } from "../signalRouter";
import { endNativeCall } from "../systemCallScreen";
import { endStatusLimit, forgetCallKey, forgetIce, hasEnded, noteEnded } from "./current";
import { stopWatchingForBackground } from "./ringing";

export type CallEndReason =
  "hangup" | "declined" | "busy" | "no_answer" | "rtc_failure" | "encrypt_failure" | "peer_offline";

/** How long "Call ended" stands. */
const ENDED_SHOWN_MS = 600;

export function sendHangup(peerId: string, callId: string, reason: CallEndReason): void {
  const socket = getSocket();
  if (socket) routeCallSignal(socket, "call:hangup:v2", peerId, { callId, reason });
}

/** Ends the current call, and tells the other one. */
export function endCall(reason: CallEndReason = "hangup"): void {
  const { callId, peer } = useCall.getState();
  if (callId && peer && !hasEnded(callId)) sendHangup(peer, callId, reason);
  finalizeCall(reason);
}

/** With one alert that says why. */
export function failCall(reason: CallEndReason, text = "call.failedMedia"): void {
  endCall(reason);
  showAlert(translate("call.failedTitle"), translate(text));
}

/** The other one knows already. A call ends once, whoever asks for it. */
export function finalizeCall(reason: string): void {
  const { callId, peer, direction, media, status, startedAt } = useCall.getState();
  if (callId && hasEnded(callId)) return;
  if (callId) noteEnded(callId);
  releaseCall();
  if (callId && peer && direction) {
    const outcome = outcomeOf(reason, status, startedAt);
    const call = { id: callId, contactId: peer, direction, media, ...outcome };
    void writeHistory({ ...call, startedAt: startedAt ?? Date.now() });
    if (direction === "in") void settleNotifications(callId, peer, call.status === "missed");
  }
  useCall.getState().setStatus("ended");
  setTimeout(() => {
    if (useCall.getState().callId === callId) useCall.getState().reset();
  }, ENDED_SHOWN_MS);
}

/** Microphone, camera, connection, keys and services. */
export function releaseCall(): void {
  const { callId, activePeer } = useCall.getState();
  endStatusLimit();
  forgetIce();
  if (callId) forgetCallKey(callId);
  stopWatchingForBackground();
  stopInCallAudio();
  void setIdleAudioMode();
  stopCallService();
  activePeer?.cleanup();
  if (callId) endNativeCall(callId);
}

type Outcome = Pick<CallRecord, "status" | "durationS">;

export function outcomeOf(reason: string, status: string, startedAt: number | null): Outcome {
  const isTalking = status === "in-call";
  const durationS = isTalking && startedAt ? Math.round((Date.now() - startedAt) / 1000) : 0;
  if (reason === "declined") return { status: "declined", durationS };
  return { status: isTalking ? "answered" : "missed", durationS };
}

/** In the list of calls, and as a line in the chat. */
export async function writeHistory(call: CallRecord): Promise<void> {
  const { identity } = useIdentity.getState();
  if (!identity) return;
  const { contactId: chatId, direction, status, media, durationS } = call;
  await runForProfile(identity.secretKey.slot, async (checkProfile) => {
    await saveCall(call).catch(() => {});
    checkProfile();
    await useMessages.getState().append({
      id: randomUuid(),
      chatId,
      direction,
      body: `[call:${status}:${media}:${durationS}s]`,
      createdAt: Date.now(),
      type: "text",
    });
  }).catch(() => {});
}

async function settleNotifications(callId: string, peer: string, isMissed: boolean): Promise<void> {
  await dismissIncomingCallNotification(callId).catch(() => {});
  if (!isMissed) return;
  const contact = await findContact(peer).catch(() => null);
  await showMissedCallNotification(peer, contact?.name ?? peer, callId).catch(() => {});
}

export const mediaOf = (value: unknown): CallMedia => (value === "video" ? "video" : "audio");
