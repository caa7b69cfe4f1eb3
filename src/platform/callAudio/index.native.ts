import { NativeModules } from "react-native";
import { beginCallMode, endCallMode } from "./audioMode";
import { askForBluetooth, canUseBluetooth } from "./bluetooth.android";
import type { AudioRouting, CallAudio } from "./types";

/** The package fails at its first call where its native half is missing. */
function loadRouting(): AudioRouting | null {
  if (!NativeModules.InCallManager) return null;
  const { default: manager } = require("react-native-incall-manager");
  return {
    // "video" would make the loudspeaker the place where the sound goes by itself.
    start: () => manager.start({ media: "audio", auto: true }),
    async stop() {
      manager.stop();
      await manager.chooseAudioRoute(""); // changes nothing, and is answered after the stop
    },
    // "false" would mean the earpiece, whatever is connected.
    forceSpeaker: (isOn) => manager.setForceSpeakerphoneOn(isOn || null),
    canUseBluetooth,
    askForBluetooth,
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
