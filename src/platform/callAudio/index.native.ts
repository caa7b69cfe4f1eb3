/*
 * Joins the audio mode of a call with the routing of its sound. The mode goes through the state in
 * audioMode, so that a call holds back the modes of other sounds until it ends. The routing goes
 * to the native manager instead, and is null where that is missing, while the modes work without
 * it.
 */
import { DeviceEventEmitter } from "react-native";
import { isRecord, isText } from "@/utils/json";
import { awaitCall, beginCallMode, endCallMode } from "./audioMode";
import { askForBluetooth, canUseBluetooth } from "./bluetooth.android";
import { audioManager } from "./manager";
import type { AudioRouting, CallAudio } from "./types";

const ignore = () => {};

const HEADSETS = ["BLUETOOTH", "WIRED_HEADSET"];

function loadRouting(): AudioRouting | null {
  const manager = audioManager();
  if (!manager) return null;
  /** Changes nothing, and is answered after what was asked before. */
  const isDone = () => manager.chooseAudioRoute("");
  return {
    start(keepsScreenOn) {
      // "video" would make the loudspeaker the place where the sound goes by itself.
      manager.start({ media: "audio", auto: true });
      // The package has switched that on by then.
      if (!keepsScreenOn) isDone().then(() => manager.setKeepScreenOn(false), ignore);
    },
    async stop() {
      manager.stop();
      // The stop itself isn't awaited. Without this the promise would settle while the phone may
      // still be switching back.
      await isDone();
    },
    // "false" would mean the earpiece, whatever is connected.
    forceSpeaker: (isOn) => manager.setForceSpeakerphoneOn(isOn || null),
    onHeadset(tell) {
      const events = DeviceEventEmitter.addListener("onAudioDeviceChanged", (state: unknown) => {
        const devices = isRecord(state) ? state.availableAudioDeviceList : null;
        // The list comes as one text, so each name is sought with its quotes, or it would also be
        // found within a longer name. A state without such a text tells nothing.
        if (isText(devices)) tell(HEADSETS.some((name) => devices.includes(`"${name}"`)));
      });
      return () => events.remove();
    },
    canUseBluetooth,
    askForBluetooth,
  };
}

/**
 * Undefined until somebody first asks, null once the manager is known to be missing, so that
 * loadRouting runs only once.
 */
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

  setAwaited: awaitCall,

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
