import { guarded } from "../faults";
import { NoCameraError } from "./noCameraError";
import type { CallStream, RtcPeer, WebRtc } from "./types";

/** The module ends the app when it is loaded where its native half is missing. */
export const loadWebRtc = (): typeof import("react-native-webrtc") =>
  require("react-native-webrtc");

type Track = InstanceType<typeof import("react-native-webrtc")["MediaStreamTrack"]>;

export const webrtc: WebRtc = {
  createPeer(config) {
    const { RTCPeerConnection } = loadWebRtc();
    return new RTCPeerConnection(config) as unknown as RtcPeer;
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
      for (const track of stream.getTracks()) track.stop();
      throw hasMicrophone ? new NoCameraError() : new Error("no microphone");
    }),

  play: () => () => {}, // the phone does by itself

  switchCamera(stream) {
    for (const track of stream.getVideoTracks()) (track as unknown as Track)._switchCamera();
  },
};
