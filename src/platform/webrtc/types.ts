import type { ReactElement } from "react";
import type { StyleProp, ViewStyle } from "react-native";

/**
 * What calls need of WebRTC. Names are those of the standard, which browsers and the phone's module
 * both follow this far.
 */

export interface CallTrack {
  readonly kind: string;
  /** "ended": nothing comes from it any more. */
  readonly readyState: string;
  enabled: boolean;
  stop(): void;
  /** The phone has taken the microphone or camera away: it was unplugged, say. */
  addEventListener(name: "ended", listener: () => void): void;
}

/** For short texts from phone to phone, beside sound and pictures. */
export interface PeerChannel {
  readonly readyState: string;
  send(text: string): void;
  addEventListener(name: "open", listener: () => void): void;
  addEventListener(name: "message", listener: (event: { data: unknown }) => void): void;
}

export interface CallStream {
  getTracks(): CallTrack[];
  getAudioTracks(): CallTrack[];
  getVideoTracks(): CallTrack[];
  addTrack(track: CallTrack): void;
  removeTrack(track: CallTrack): void;
}

interface TrackSender {
  readonly track: CallTrack | null;
  replaceTrack(track: CallTrack): Promise<void>;
}

export interface IceServer {
  urls: string | string[];
  username?: string;
  credential?: string;
}

export interface IceConfig {
  iceServers: IceServer[];
  /** Missing: phones may also talk without a server between them, and learn each other's address. */
  iceTransportPolicy?: "relay";
}

export interface SessionDescription {
  type: "offer" | "answer";
  sdp: string;
}

/** Of a candidate, in its JSON form. */
export type IceCandidate = Record<string, unknown>;

interface PeerEvents {
  track: { streams: readonly CallStream[] };
  /** Without a candidate: there are no more. */
  icecandidate: { candidate: { toJSON(): IceCandidate } | null };
  connectionstatechange: unknown;
  iceconnectionstatechange: unknown;
}

export interface RtcPeer {
  /** Missing where only the other one is known. */
  readonly connectionState?: string;
  readonly iceConnectionState: string;
  /** Null until it is set. */
  readonly localDescription: SessionDescription | null;
  readonly remoteDescription: SessionDescription | null;
  addTrack(track: CallTrack, stream: CallStream): unknown;
  getSenders(): TrackSender[];
  /** Before the offer or answer. Both sides open it, with the same number. */
  createDataChannel(label: string, options: { negotiated: true; id: number }): PeerChannel;
  createOffer(): Promise<SessionDescription>;
  createAnswer(): Promise<SessionDescription>;
  setLocalDescription(description: SessionDescription): Promise<void>;
  setRemoteDescription(description: SessionDescription): Promise<void>;
  addIceCandidate(candidate: IceCandidate): Promise<void>;
  addEventListener<Name extends keyof PeerEvents>(
    name: Name,
    listener: (event: PeerEvents[Name]) => void,
  ): void;
  close(): void;
}

export const tracksOf = (own: CallStream | CallTrack): CallTrack[] =>
  "getTracks" in own ? own.getTracks() : [own];

/** One connection of a call, to one other phone. Sound and pictures don't go through Tor. */
export interface CallPeer {
  pc: RtcPeer;
  localStream: CallStream;
  remoteStream: CallStream | null;
  /** Ends the connection, and the microphone and camera that were opened for it alone. */
  cleanup(): void;
}

/** "video" is both. */
export type CapturedMedia = "audio" | "video" | "camera";

export interface WebRtc {
  createPeer(config: IceConfig): RtcPeer;
  /**
   * The microphone, or the front camera. Asks the user, and fails when they refuse either: where only the
   * camera is missing, with a `NoCameraError`.
   */
  capture(media: CapturedMedia): Promise<CallStream>;
  /** Ends one's own stream or track for good. To be called once no connection sends it any more. */
  release(own: CallStream | CallTrack): void;
  /** To be called for each stream that arrives; it is heard whatever is on screen. Returns the end of it. */
  play(stream: CallStream): () => void;
  /**
   * To be called after each return to the app: another one may have taken the camera meanwhile, and the
   * phone doesn't say so. One that is off stays off.
   */
  restartCamera(stream: CallStream): void;
  /** Between front and back. Null where there is no other one. */
  switchCamera: ((stream: CallStream) => void) | null;
}

interface StreamViewProps {
  stream: CallStream;
  /** As people know themselves. */
  isMirrored?: boolean;
  /** Lies over another one: a phone draws them in layers of their own. */
  isInFront?: boolean;
  style?: StyleProp<ViewStyle>;
}

/** The picture of a stream, without its sound. */
export type StreamView = (props: StreamViewProps) => ReactElement | null;
