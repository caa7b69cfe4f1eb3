/*
 * Records the microphone with expo-audio, with a new recorder for each recording. Starting takes
 * the audio mode, prepares and records, and is tried once more after a short pause. Both ways to
 * end a recording go through `end`, which releases the recorder and gives the mode back. An error
 * that the recorder reports fixes the length, and a later `stop` can still yield the file.
 */
import {
  AudioModule as AnyAudioModule,
  RecordingPresets,
  requestRecordingPermissionsAsync,
} from "expo-audio";
import type { NativeAudioModule } from "expo-audio/build/AudioModule.types";
import { isNumber, isRecord, isText } from "@/utils/json";
import { takeAudioMode } from "../callAudio/audioMode";
import { guarded } from "../faults";
import { files } from "../files";
import { pause } from "../time/pause";
import type { Recorder, Recording } from "./types";

/** The types of the package are the browser's here. */
const AudioModule = AnyAudioModule as unknown as NativeAudioModule;

const OPTIONS = { ...RecordingPresets.HIGH_QUALITY, isMeteringEnabled: true };
const SILENCE_DB = -60;
/** The microphone may still be let go by whoever had it. */
const RETRY_DELAY_MS = 150;

async function begin() {
  const giveBack = await takeAudioMode({
    allowsRecording: true,
    playsInSilentMode: true,
    interruptionMode: "doNotMix",
    shouldPlayInBackground: false,
    shouldRouteThroughEarpiece: false,
  });
  const recording = new AudioModule.AudioRecorder(OPTIONS);
  try {
    await recording.prepareToRecordAsync(OPTIONS);
    recording.record();
    return { recording, giveBack };
  } catch (error) {
    // Undone before the error goes on, since `start` then calls `begin` again, which takes the
    // mode anew.
    recording.release();
    giveBack();
    throw error;
  }
}

async function start(): Promise<Recording> {
  const { recording, giveBack } = await begin().catch(async () => {
    await pause(RETRY_DELAY_MS);
    return begin();
  });
  // Read now, because `remove` needs it after `end` has released the recorder.
  const { uri: file } = recording;
  let takenAfterMs: number | null = null;
  const taken = new Promise<void>((resolve) => {
    recording.addListener("recordingStatusUpdate", ({ hasError }) => {
      if (!hasError) return;
      takenAfterMs ??= recording.getStatus().durationMillis; // it goes on counting
      resolve();
    });
  });
  const end = async (): Promise<unknown> => {
    recording.removeAllListeners("recordingStatusUpdate"); // a stop that fails reports the same
    try {
      return await recording.stop();
    } finally {
      recording.release();
      giveBack();
    }
  };
  const remove = async () => {
    if (file) await files.remove(file).catch(() => {});
  };
  return {
    taken,
    level: () => recording.getStatus().metering ?? SILENCE_DB,
    async stop() {
      // Asked before `end` releases the recorder. It counts when the result of the stop has no
      // length.
      const elapsedMs = recording.getStatus().durationMillis;
      const ended = await end();
      // Android names no file when it couldn't finish it.
      if (!isRecord(ended) || !isText(ended.url)) {
        await remove();
        return null;
      }
      const { url: uri, durationMillis } = ended;
      const wholeMs = isNumber(durationMillis) ? durationMillis : elapsedMs;
      // With an error at 4,000 ms and a stop at 9,000 ms this gives 4,000.
      return { uri, durationMs: takenAfterMs ?? wholeMs };
    },
    async discard() {
      // Even when the stop fails, `end` has released the recorder, so the file can go.
      await end().catch(() => {});
      await remove();
    },
  };
}

export const recorder: Recorder = {
  requestAccess: () =>
    guarded(
      "recorder",
      "requestAccess",
      async () => (await requestRecordingPermissionsAsync()).granted,
    ),
  start: () => guarded("recorder", "start", start),
};
