import { guarded } from "../faults";
import { NoCameraError } from "./noCameraError";
import type { CallStream, RtcPeer, WebRtc } from "./types";

/** The browser's own types say the same at greater length. */
const own = (stream: CallStream): MediaStream => stream as unknown as MediaStream;

async function hasCamera(): Promise<boolean> {
  const devices = await navigator.mediaDevices.enumerateDevices();
  return devices.some(({ kind }) => kind === "videoinput");
}

export const webrtc: WebRtc = {
  createPeer: (config) => new RTCPeerConnection(config) as unknown as RtcPeer,

  capture: (media) =>
    guarded("webrtc", "capture", async () => {
      const audio = media !== "camera";
      const video = media !== "audio" && { facingMode: "user" };
      try {
        const stream: unknown = await navigator.mediaDevices.getUserMedia({ audio, video });
        return stream as CallStream;
      } catch (error) {
        throw video && !(await hasCamera()) ? new NoCameraError() : error;
      }
    }),

  play(stream) {
    const audio = new Audio();
    audio.srcObject = own(stream);
    audio.play().catch(() => {}); // the user has refused all sounds
    return () => {
      audio.srcObject = null;
    };
  },

  switchCamera: null,
};
