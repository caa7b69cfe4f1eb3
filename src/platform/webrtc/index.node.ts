/*
 * Imitates calls in memory, with tracks that only have a state and peers that never reach each
 * other. A peer gathers its candidates when it gets its local description, and whoever uses it has
 * to carry descriptions and candidates across. Setting either description or adding a candidate
 * checks whether the peer can connect. Open tracks, heard candidates and living peers are shared
 * by the whole process, so tests can count, read and cut them.
 */
import { guarded } from "../faults";
import {
  type CallStream,
  type CallTrack,
  type CapturedMedia,
  type IceCandidate,
  type IceConfig,
  type PeerChannel,
  type RtcPeer,
  type SessionDescription,
  tracksOf,
  type WebRtc,
} from "./types";

/**
 * Phones in tests talk without sound: a peer connects once offer, answer and a candidate from each
 * side have arrived. A test can spoil "webrtc.capture" and "webrtc.connect", and cut what is connected.
 */

let openTracks = 0;

/**
 * Own tracks count as open from their creation until their first stop; a second stop must not
 * count down again. Those of the other side are never counted.
 */
class StandInTrack {
  enabled = true;
  readyState = "live";
  constructor(
    readonly kind: string,
    private readonly isOwn: boolean,
  ) {
    if (isOwn) openTracks++;
  }
  stop(): void {
    if (this.readyState === "live" && this.isOwn) openTracks--;
    this.readyState = "ended";
  }
  addEventListener(): void {}
}

const KINDS = { audio: ["audio"], video: ["audio", "video"], camera: ["video"] };

function newStream(media: CapturedMedia, isOwn: boolean): CallStream {
  // `getTracks` gives this very array, so tracks added or removed later show up in it.
  const tracks: CallTrack[] = KINDS[media].map((kind) => new StandInTrack(kind, isOwn));
  const of = (wanted: string) => tracks.filter(({ kind }) => kind === wanted);
  return {
    addTrack: (track) => void tracks.push(track),
    removeTrack: (track) => void tracks.splice(tracks.indexOf(track), 1),
    getTracks: () => tracks,
    getAudioTracks: () => of("audio"),
    getVideoTracks: () => of("video"),
  };
}

const heard: string[] = [];

/** What this phone has learnt of others' addresses. */
export const heardCandidates = (): string[] => heard;

const peers = new Set<StandInPeer>();
let addresses = 0;

class StandInPeer {
  connectionState = "new";
  iceConnectionState = "new";
  private readonly listeners = new Map<string, ((event: unknown) => void)[]>();
  private readonly candidates: string[];
  localDescription: SessionDescription | null = null;
  remoteDescription: SessionDescription | null = null;
  private isReachable = false;

  constructor({ iceServers, iceTransportPolicy }: IceConfig) {
    for (const { urls, username, credential } of iceServers) {
      const isTurn = [urls].flat().some((url) => url.startsWith("turn"));
      // As in a browser, a TURN server without a name and password is refused when the peer is
      // created.
      if (isTurn && !(username && credential)) throw new Error("InvalidAccessError");
    }
    // The first peer gets port 40001, the next 40002, so candidates of different peers can be told
    // apart.
    const port = 40_000 + ++addresses;
    const hasTurn = iceServers.some(({ username }) => username);
    // With the policy "relay" and no server that has a user name the list stays empty, and such a
    // peer never connects.
    this.candidates = [
      ...(iceTransportPolicy === "relay" ? [] : [`192.168.7.7 ${port} typ host`]),
      ...(hasTurn ? [`127.0.0.1 ${port} typ relay`] : []),
    ];
    peers.add(this);
  }

  addEventListener(name: string, listener: (event: never) => void): void {
    const all = this.listeners.get(name) ?? [];
    this.listeners.set(name, [...all, listener as (event: unknown) => void]);
  }

  addTrack(): void {}
  getSenders = () => [];
  createDataChannel(): PeerChannel {
    return { readyState: "connecting", send() {}, addEventListener() {} };
  }

  createOffer = async (): Promise<SessionDescription> => ({ type: "offer", sdp: "v=0" });
  createAnswer = async (): Promise<SessionDescription> => ({ type: "answer", sdp: "v=0" });

  async setLocalDescription(description: SessionDescription): Promise<void> {
    this.localDescription = description;
    for (const candidate of this.candidates) {
      const toJSON = () => ({ candidate: `candidate:1 1 udp 1 ${candidate}`, sdpMid: "0" });
      // Comes after the call has returned, as in a browser. Timers of equal delay run in order, so
      // the null that ends the candidates is told last.
      setTimeout(() => this.tell("icecandidate", { candidate: { toJSON } }));
    }
    setTimeout(() => this.tell("icecandidate", { candidate: null }));
    this.connect();
  }

  async setRemoteDescription(description: SessionDescription): Promise<void> {
    // An answer is refused once there is a remote description, while another offer would replace
    // it.
    const isAnswered = description.type === "answer" && this.remoteDescription;
    if (this.connectionState === "closed" || isAnswered) throw new Error("InvalidStateError");
    this.remoteDescription = description;
    this.tell("track", { streams: [newStream("audio", false)] });
    this.connect();
  }

  async addIceCandidate(candidate: IceCandidate): Promise<void> {
    // Candidates that arrive before the remote description fail, so the caller has to hold them
    // back until then.
    if (!this.remoteDescription) throw new Error("InvalidStateError");
    heard.push(String(candidate.candidate));
    this.isReachable = true;
    this.connect();
  }

  close(): void {
    this.connectionState = "closed";
    peers.delete(this);
  }

  changeTo(state: string): void {
    // Closed is final: a connection attempt that ends later changes nothing and tells nobody.
    if (this.connectionState === "closed") return;
    this.connectionState = state;
    this.iceConnectionState = state;
    this.tell("connectionstatechange", {});
    this.tell("iceconnectionstatechange", {});
  }

  /**
   * Called after each step, so descriptions and candidates may be completed in different orders.
   * The state leaves "new" at once, which keeps a further candidate from starting a second
   * attempt. A peer that has failed doesn't try again either.
   */
  private connect(): void {
    const isReady =
      this.localDescription &&
      this.remoteDescription &&
      this.isReachable &&
      this.candidates.length > 0;
    if (!isReady || this.connectionState !== "new") return;
    this.connectionState = "connecting";
    // The work itself is empty: the peer fails only if `guarded` does, which is where a test can
    // step in.
    guarded("webrtc", "connect", () => {}).then(
      () => this.changeTo("connected"),
      () => this.changeTo("failed"),
    );
  }

  private tell(name: string, event: unknown): void {
    // Timers for candidates may still fire after `close`, and must reach no listener.
    if (this.connectionState === "closed") return;
    for (const listener of this.listeners.get(name) ?? []) listener(event);
  }
}

export const webrtc: WebRtc = {
  createPeer: (config) => new StandInPeer(config) as RtcPeer,
  capture: (media) => guarded("webrtc", "capture", () => newStream(media, true)),
  release(own) {
    for (const track of tracksOf(own)) track.stop();
  },
  play: () => () => {},
  restartCamera() {},
  switchCamera: null,
};

/** Microphones and cameras that are on. */
export const countOpenTracks = (): number => openTracks;

/** As when the other side is gone. */
export const breakConnection = (peer: RtcPeer): void =>
  (peer as unknown as StandInPeer).changeTo("failed");

/** As when a phone loses its network. */
export function breakConnections(): void {
  // Goes over a copy, because a listener may close its peer or create a new one, which would
  // otherwise be cut in the same round.
  for (const peer of [...peers]) peer.changeTo("failed");
}
