import { NativeModules } from "react-native";
import { beginCallMode, endCallMode } from "./audioMode";
import type { AudioRouting, CallAudio } from "./types";

/** The package fails at its first call where its native half is missing. */
function loadRouting(): AudioRouting | null {
  if (!NativeModules.InCallManager) return null;
  const { default: manager } = require("react-native-incall-manager");
  return {
    start: (media) => manager.start({ media, auto: true }),
    stop: () => manager.stop(),
    forceSpeaker: (on) => manager.setForceSpeakerphoneOn(on),
  };
}

let routing: AudioRouting | null | undefined;

export const callAudio: CallAudio = {
  hasEarpiece: true,

  setCallMode: (isEarpiece) =>
    beginCallMode({
      allowsRecording: true,
      playsInSilentMode: true,
      shouldPlayInBackground: true,
      interruptionMode: "doNotMix",
      shouldRouteThroughEarpiece: isEarpiece,
    }),

  setIdleMode: () =>
    endCallMode({
      allowsRecording: false,
      playsInSilentMode: false,
      shouldPlayInBackground: false,
      interruptionMode: "duckOthers",
      shouldRouteThroughEarpiece: false,
    }),

  get routing() {
    if (routing === undefined) routing = loadRouting();
    return routing;
  },
};
