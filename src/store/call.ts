import { create } from "zustand";
import type { CallPeer, CallStream } from "@/platform/webrtc/types";

export type CallStatus =
  "idle" | "outgoing-ringing" | "incoming-ringing" | "connecting" | "in-call" | "ended";

export type CallMedia = "audio" | "video";
type CallAction = "accept" | "decline";

interface CallData {
  /** The same on both phones. */
  callId: string | null;
  /** Orvel ID of the other one. */
  peer: string | null;
  /** Of a call that rings here, until it has been answered. */
  pendingOffer: string | null;
  media: CallMedia;
  direction: "in" | "out" | null;
  status: CallStatus;
  /** Epoch ms; when it first was "in-call". */
  startedAt: number | null;
  localStream: CallStream | null;
  remoteStream: CallStream | null;
  activePeer: CallPeer | null;
  muted: boolean;
  cameraOff: boolean;
  /** The other one's. */
  remoteCameraOff: boolean;
  /** A floating bar in place of the call screen. */
  minimized: boolean;
  /** What the user has chosen in a notification before the call could be acted on. */
  pendingAction: CallAction | null;
  /** It counts for this call alone. */
  pendingActionCallId: string | null;
  /** Epoch ms. */
  pendingActionAt: number | null;
}

interface CallState extends CallData {
  setStatus(status: CallStatus): void;
  setStreams(localStream: CallStream | null, remoteStream: CallStream | null): void;
  setActivePeer(activePeer: CallPeer | null): void;
  setPendingOffer(pendingOffer: string | null): void;
  setMuted(muted: boolean): void;
  setCameraOff(cameraOff: boolean): void;
  setRemoteCameraOff(remoteCameraOff: boolean): void;
  setMinimized(minimized: boolean): void;
  setPendingAction(action: CallAction, callId: string): void;
  setPendingAction(action: null): void;
  reset(): void;
  startOutgoing(peer: string, callId: string, media: CallMedia): void;
  startIncoming(peer: string, callId: string, media: CallMedia, offer: string): void;
}

const NO_CALL: CallData = {
  callId: null,
  peer: null,
  pendingOffer: null,
  media: "audio",
  direction: null,
  status: "idle",
  startedAt: null,
  localStream: null,
  remoteStream: null,
  activePeer: null,
  muted: false,
  cameraOff: false,
  remoteCameraOff: false,
  minimized: false,
  pendingAction: null,
  pendingActionCallId: null,
  pendingActionAt: null,
};

/** The one call with a single person. It lives in memory alone. */
export const useCall = create<CallState>()((set) => ({
  ...NO_CALL,

  setStatus: (status) =>
    set(({ startedAt, minimized }) =>
      status === "in-call"
        ? { status, startedAt: startedAt ?? Date.now(), minimized }
        : { status, minimized: false },
    ),
  setStreams: (localStream, remoteStream) => set({ localStream, remoteStream }),
  setActivePeer: (activePeer) => set({ activePeer }),
  setPendingOffer: (pendingOffer) => set({ pendingOffer }),
  setMuted: (muted) => set({ muted }),
  setCameraOff: (cameraOff) => set({ cameraOff }),
  setRemoteCameraOff: (remoteCameraOff) => set({ remoteCameraOff }),
  setMinimized: (minimized) => set({ minimized }),
  setPendingAction: (pendingAction, callId: string | null = null) =>
    set({
      pendingAction,
      pendingActionCallId: pendingAction && callId,
      pendingActionAt: pendingAction && Date.now(),
    }),
  reset: () => set(NO_CALL),
  startOutgoing: (peer, callId, media) =>
    set({ ...NO_CALL, peer, callId, media, direction: "out", status: "outgoing-ringing" }),
  startIncoming: (peer, callId, media, pendingOffer) =>
    set({
      ...NO_CALL,
      peer,
      callId,
      media,
      pendingOffer,
      direction: "in",
      status: "incoming-ringing",
    }),
}));

/** Somebody talks, or it rings: no other call can begin. */
export const isCallRunning = (): boolean => !["idle", "ended"].includes(useCall.getState().status);
