import { withPickingGuard } from "@/platform/pickers/picking";
import { webrtc } from "@/platform/webrtc";
import type {
  CallPeer,
  CallStream,
  CallTrack,
  CapturedMedia,
  IceConfig,
  RtcPeer,
} from "@/platform/webrtc/types";
import { isRecord, isText, parseJson } from "@/utils/json";
import { rtcConfig } from "./turn";

export type { CallPeer };

/** What calls go by. Others, such as "disconnected", pass by themselves or end in one of these. */
export type LinkState = "connected" | "failed" | "closed";

export interface CallPeerEvents {
  /** Only of a stream that was opened for this peer. */
  onLocalStream(stream: CallStream): void;
  onRemoteStream(stream: CallStream): void;
  onIceCandidate(candidate: string): void;
  /** "connected" can come more than once, and "failed" too. */
  onConnectionStateChange(state: LinkState): void;
}

/** Microphone or camera, by the user or by the phone. */
export class MediaRefusedError extends Error {}

export const openMedia = (media: CapturedMedia): Promise<CallStream> =>
  withPickingGuard(() => webrtc.capture(media)).catch((error) => {
    throw new MediaRefusedError("media_refused", { cause: error });
  });

export const closeStream = (stream: CallStream): void => webrtc.release(stream);

/** The other one goes on seeing the same stream. */
export function replaceCamera({ pc, localStream }: CallPeer, camera: CallTrack): void {
  const former = localStream.getVideoTracks();
  for (const old of former) {
    old.stop();
    localStream.removeTrack(old);
  }
  localStream.addTrack(camera);
  const sender = pc.getSenders().find(({ track }) => track?.kind === "video");
  const replaced = sender?.replaceTrack(camera).catch(() => {}); // the call is over
  void Promise.resolve(replaced).then(() => former.forEach(webrtc.release));
}

/** Fails when microphone or camera can't be opened. */
export async function createPeer(
  media: "audio" | "video",
  events: CallPeerEvents,
  config: IceConfig = rtcConfig(),
  existingStream?: CallStream,
): Promise<CallPeer> {
  const localStream = existingStream ?? (await openMedia(media));
  let stopSound = () => {};
  try {
    const pc = webrtc.createPeer(withoutUnusableServers(config));
    if (!existingStream) events.onLocalStream(localStream);
    for (const track of localStream.getTracks()) pc.addTrack(track, localStream);
    let heard: CallStream | null = null;
    pc.addEventListener("track", ({ streams: [stream] }) => {
      if (!stream || stream === heard) return;
      heard = stream;
      stopSound();
      stopSound = webrtc.play(stream);
      events.onRemoteStream(stream);
    });
    pc.addEventListener("icecandidate", ({ candidate }) => {
      if (candidate) events.onIceCandidate(JSON.stringify(candidate.toJSON()));
    });
    const report = (reported: string) => {
      const state = linkStateOf(reported);
      if (state) events.onConnectionStateChange(state);
    };
    pc.addEventListener("connectionstatechange", () =>
      report(pc.connectionState ?? pc.iceConnectionState),
    );
    pc.addEventListener("iceconnectionstatechange", () => report(pc.iceConnectionState));
    const cleanup = () => {
      stopSound();
      try {
        pc.close();
      } catch {}
      if (!existingStream) closeStream(localStream);
    };
    return { pc, localStream, remoteStream: null, cleanup };
  } catch (error) {
    if (!existingStream) closeStream(localStream);
    throw error;
  }
}

/** WebRTC refuses a TURN server whose name or password is missing, and with it the whole call. */
const withoutUnusableServers = (config: IceConfig): IceConfig => ({
  ...config,
  iceServers: config.iceServers.filter(
    ({ urls, username, credential }) =>
      (username && credential) || [urls].flat().every((url) => url.startsWith("stun:")),
  ),
});

function linkStateOf(reported: string): LinkState | null {
  if (reported === "connected" || reported === "completed") return "connected";
  return reported === "failed" || reported === "closed" ? reported : null;
}

/** An offer or answer, as it travels. */
function parseDescription(text: string, type: "offer" | "answer") {
  const value = parseJson(text);
  if (!isRecord(value) || value.type !== type || !isText(value.sdp)) throw new Error("bad_sdp");
  return { type, sdp: value.sdp };
}

/** From now on the peer has its own description, too. */
export async function createOffer(pc: RtcPeer): Promise<string> {
  const { sdp } = await pc.createOffer();
  await pc.setLocalDescription({ type: "offer", sdp });
  return JSON.stringify({ type: "offer", sdp });
}

export async function createAnswer(pc: RtcPeer): Promise<string> {
  const { sdp } = await pc.createAnswer();
  await pc.setLocalDescription({ type: "answer", sdp });
  return JSON.stringify({ type: "answer", sdp });
}

export const setRemoteOffer = async (pc: RtcPeer, offer: string): Promise<void> =>
  pc.setRemoteDescription(parseDescription(offer, "offer"));

export const setRemoteAnswer = async (pc: RtcPeer, answer: string): Promise<void> =>
  pc.setRemoteDescription(parseDescription(answer, "answer"));

/** A bad one costs nothing but itself. */
export async function addRemoteIce(pc: RtcPeer, candidate: string): Promise<void> {
  const value = parseJson(candidate);
  if (isRecord(value)) await pc.addIceCandidate(value).catch(() => {});
}
