import {
  AudioModule as AnyAudioModule,
  RecordingPresets,
  requestRecordingPermissionsAsync,
  setAudioModeAsync,
} from "expo-audio";
import type { NativeAudioModule } from "expo-audio/build/AudioModule.types";
import { files } from "../files";
import type { Recorder } from "./types";

/** The types of the package are the browser's here. */
const AudioModule = AnyAudioModule as unknown as NativeAudioModule;

const SILENCE_DB = -60;
/** The microphone may still be let go by whoever had it. */
const RETRY_DELAY_MS = 150;

const allowRecording = (allowsRecording: boolean): Promise<void> =>
  setAudioModeAsync({
    allowsRecording,
    playsInSilentMode: true,
    interruptionMode: "doNotMix",
    shouldPlayInBackground: false,
    shouldRouteThroughEarpiece: false,
  });

async function prepare() {
  const options = { ...RecordingPresets.HIGH_QUALITY, isMeteringEnabled: true };
  const recorder = new AudioModule.AudioRecorder(options);
  await recorder.prepareToRecordAsync(options);
  return recorder;
}

export const recorder: Recorder = {
  requestAccess: async () => (await requestRecordingPermissionsAsync()).granted,

  async start() {
    await allowRecording(true);
    const recording = await prepare().catch(async () => {
      await allowRecording(false);
      await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
      await allowRecording(true);
      return prepare();
    });
    recording.record();
    const end = async () => {
      try {
        await recording.stop();
      } finally {
        recording.release();
        await allowRecording(false).catch(() => {});
      }
    };
    return {
      level: () => recording.getStatus().metering ?? SILENCE_DB,
      async stop() {
        const durationMs = recording.getStatus().durationMillis;
        const { uri } = recording;
        await end();
        if (!uri) throw new Error("nothing was recorded");
        return { uri, durationMs };
      },
      async discard() {
        const { uri } = recording;
        await end().catch(() => {});
        if (uri) await files.remove(uri).catch(() => {});
      },
    };
  },
};
