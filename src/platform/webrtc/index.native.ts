import { guarded } from "../faults";
import { NoCameraError } from "./noCameraError";
import { type CallStream, type CallTrack, type RtcPeer, tracksOf, type WebRtc } from "./types";

/** The module ends the app when it is loaded where its native half is missing. */
export const loadWebRtc = (): typeof import("react-native-webrtc") =>
  require("react-native-webrtc");

/** One that is only stopped keeps its memory, and a camera its thread. */
function release(own: CallStream | CallTrack): void {
  for (const track of tracksOf(own)) track.stop();
  (own as unknown as { release(): void }).release();
}

type Track = InstanceType<typeof import("react-native-webrtc")["MediaStreamTrack"]>;

export const webrtc: WebRtc = {
  createPeer(config) {
    const { RTCPeerConnection } = loadWebRtc();
    // By itself the module stops looking once there is a way, and the call ends with that network.
    const lasting = { ...config, continualGatheringPolicy: "gather_continually" };
    return new RTCPeerConnection(lasting) as unknown as RtcPeer;
  },

  capture: (media) =>
    guarded("webrtc", "capture", async () => {
      const { mediaDevices } = loadWebRtc();
      const audio = media !== "camera";
      const video = media !== "audio" && { facingMode: "user" };
      const opened: unknown = await mediaDevices.getUserMedia({ audio, video });
      const stream = opened as CallStream;
      // Who refuses one of the two gets the other alone.
      const hasMicrophone = !audio || stream.getAudioTracks().length > 0;
      const hasCamera = !video || stream.getVideoTracks().length > 0;
      if (hasMicrophone && hasCamera) return stream;
      release(stream);
      throw hasMicrophone ? new NoCameraError() : new Error("no microphone");
    }),

  release,

  play: () => () => {}, // the phone does by itself

  restartCamera(stream) {
    for (const camera of stream.getVideoTracks().filter(({ enabled }) => enabled)) {
      camera.enabled = false;
      camera.enabled = true;
    }
  },

  switchCamera(stream) {
    for (const track of stream.getVideoTracks()) (track as unknown as Track)._switchCamera();
  },
};
