/*
 * Opens the media and the peer of a one-to-one call, sends its sealed signals, and ends the call
 * when no connection comes about. openConnection starts the peer, whose callbacks send candidates
 * and report to followState; that either puts the call "in-call" or gives it up. The user can hang
 * up during each wait, so the steps carry the call's id and check it against the store before they
 * go on.
 */
import { NoCameraError } from "@/platform/webrtc/noCameraError";
import { showAlert, translate } from "@/runtime/services";
import { getSocket } from "@/socket/relaySocket";
import { useCall } from "@/store/call";
import { useIdentity } from "@/store/identity";
import { usePreferences } from "@/store/preferences";
import { createPeer, type LinkState, MediaRefusedError } from "@/webrtc/callPeer";
import { fetchTurnConfig } from "@/webrtc/turn";
import { setCallAudioMode, startInCallAudio } from "../audio";
import { startCallService } from "../callService";
import { sealWithCallKey } from "../sealing";
import { type CallSignalEvent, routeCallSignal } from "../signalRouter";
import { reportCallConnected } from "../systemCallScreen";
import { followCameras } from "./cameras";
import { endStatusLimit, isCurrentCall, keyOfCall, limitStatus } from "./current";
import { endCall, failCall } from "./ending";

/** From the decision to talk to the sound: the same for both sides of a call. */

const CONNECTING_LIMIT_MS = 30_000;

/** Only the other one can open it. False when it can't be sent. */
export function emitSealedSignal(
  kind: "answer" | "ice",
  callId: string,
  recipientId: string,
  text: string,
): boolean {
  const socket = getSocket();
  const key = keyOfCall(callId);
  // The key is gone once forgetCallKey has run, so a late candidate of an ended call isn't sent.
  if (!socket || !key) return false;
  const event: CallSignalEvent = `call:${kind}:v2`;
  return routeCallSignal(socket, event, recipientId, { callId, ...sealWithCallKey(key, text) });
}

/** A connection that never comes ends the call. */
export function beginConnecting(): void {
  useCall.getState().setStatus("connecting");
  // Fires only if the same call is still "connecting" after 30 s. A call begun since is left
  // alone.
  limitStatus("connecting", CONNECTING_LIMIT_MS, () => failCall("rtc_failure"));
}

function followState(callId: string, state: LinkState): void {
  if (!isCurrentCall(callId)) return;
  const { status, setStatus } = useCall.getState();
  if (state === "connected") {
    endStatusLimit();
    setStatus("in-call");
    reportCallConnected(callId);
  } else if (state === "failed") {
    // A call that was already talking ends; one that never connected has failed. States other than
    // "connected" and "failed" change nothing.
    if (status === "in-call") endCall("rtc_failure");
    else failCall("rtc_failure");
  }
}

/**
 * Opens microphone, camera and a connection for the current call. False when that has ended meanwhile:
 * nothing stays open then.
 */
export async function openConnection(callId: string): Promise<boolean> {
  const { peer, media } = useCall.getState();
  if (!peer) return false;
  const { identity } = useIdentity.getState();
  const { hideCallIp } = usePreferences.getState();
  // Not awaited yet, so that it runs while the audio mode is being set.
  const fetching = fetchTurnConfig(identity?.orvelId ?? "anon", hideCallIp);
  await setCallAudioMode(media === "audio");
  const config = await fetching;
  // Checked before createPeer, so that no microphone or camera opens for a call that is over.
  if (!isCurrentCall(callId)) return false;

  const { setStreams, setActivePeer } = useCall.getState();
  const ifCurrent = (work: () => void) => {
    if (isCurrentCall(callId)) work();
  };
  const callPeer = await createPeer(
    media,
    {
      // setStreams takes both streams at once. The other one is read from the store at that
      // moment, as it may have come after this function began.
      onLocalStream: (stream) =>
        ifCurrent(() => setStreams(stream, useCall.getState().remoteStream)),
      onRemoteStream: (stream) =>
        ifCurrent(() => setStreams(useCall.getState().localStream, stream)),
      onIceCandidate: (candidate) =>
        ifCurrent(() => void emitSealedSignal("ice", callId, peer, candidate)),
      onConnectionStateChange: (state) => followState(callId, state),
    },
    config,
  );
  // The store doesn't have this peer yet, so ending the call couldn't close it.
  if (!isCurrentCall(callId)) {
    callPeer.cleanup();
    return false;
  }
  // Before the peer is put in the store, and so before an offer or answer that takes it from
  // there: the camera channel must be part of that.
  if (media === "video") followCameras(callId, callPeer);
  setActivePeer(callPeer);
  startInCallAudio(media);
  const text = media === "video" ? "call.ongoingVideo" : "call.ongoingAudio";
  startCallService("Corvane", translate(text));
  return true;
}

const NO_CAMERA = ["call.noCameraTitle", "call.noCameraDesc"] as const;
const NO_MICROPHONE = ["groupCall.noMicTitle", "groupCall.noMicDesc"] as const;

/** For whatever goes wrong on the way. A call that has ended by itself says nothing more. */
export function giveUpSetUp(callId: string, error: unknown): void {
  if (!isCurrentCall(callId)) return;
  if (error instanceof MediaRefusedError) {
    endCall("media_refused");
    // Without a NoCameraError as the cause the text is about the microphone, in a video call too.
    const [title, why] = error.cause instanceof NoCameraError ? NO_CAMERA : NO_MICROPHONE;
    showAlert(translate(title), translate(why));
  } else failCall("rtc_failure");
}
