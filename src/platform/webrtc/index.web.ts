/*
 * Hands the browser's own WebRTC objects to the call code under the narrower types of `types.ts`;
 * they are only cast, not wrapped. What `capture` gives runs until `release` stops its tracks, and
 * what `play` starts ends with the function it returns.
 */
import { guarded } from "../faults";
import { NoCameraError } from "./noCameraError";
import { type CallStream, type RtcPeer, tracksOf, type WebRtc } from "./types";

/** The browser's own types say the same at greater length. */
const asOwn = (stream: CallStream): MediaStream => stream as unknown as MediaStream;

async function hasCamera(): Promise<boolean> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.some(({ kind }) => kind === "videoinput");
}

export const webrtc: WebRtc = {
  createPeer: (config) => new RTCPeerConnection(config) as unknown as RtcPeer,

  capture: (media) =>
    guarded("webrtc", "capture", async () => {
      // "audio" gives true and false, "camera" false and the front camera, "video" both.
      const audio = media !== "camera";
      const video = media !== "audio" && { facingMode: "user" };
      try {
        const stream: unknown = await navigator.mediaDevices.getUserMedia({ audio, video });
        return stream as CallStream;
      } catch (error) {
        // A refused camera that exists keeps the browser's error; devices are listed only after a
        // failure.
        throw video && !(await hasCamera()) ? new NoCameraError() : error;
      }
    }),

  release(own) {
    for (const track of tracksOf(own)) track.stop();
  },

  play(stream) {
    const audio = new Audio();
    audio.srcObject = asOwn(stream);
    audio.play().catch(() => {}); // the user has refused all sounds
    return () => {
      audio.srcObject = null;
    };
  },

  restartCamera() {}, // a page keeps it, or is told

  switchCamera: null,
};
