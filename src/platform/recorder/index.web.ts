/*
 * Records the microphone in a browser with a `MediaRecorder`, while an analyser on the same stream
 * measures the loudness. `start` opens the stream and hands it to `record`, whose `end` closes it.
 * The sound gathers in memory and becomes a file in the cache only on `stop`.
 */
import { guarded } from "../faults";
import { files } from "../files";
import type { Recorder, Recording } from "./types";

/** Chromium can't write AAC everywhere, but the container is the right one. */
const TYPES = ["audio/mp4;codecs=mp4a.40.2", "audio/mp4;codecs=opus", "audio/webm;codecs=opus"];
const SILENCE_DB = -60;

const open = (): Promise<MediaStream> => navigator.mediaDevices.getUserMedia({ audio: true });
const close = (stream: MediaStream): void => {
  for (const track of stream.getTracks()) track.stop();
};

/** How loud it is now. */
function meter(stream: MediaStream): { level(): number; end(): void } {
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  const samples = new Float32Array(analyser.fftSize);
  context.createMediaStreamSource(stream).connect(analyser);
  return {
    level() {
      analyser.getFloatTimeDomainData(samples);
      // The mean of the squares, so samples that are all 0.1 have a power of 0.01, which is -20
      // dB. A power of 0 would give minus infinity.
      const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
      return power > 0 ? Math.max(SILENCE_DB, 10 * Math.log10(power)) : SILENCE_DB;
    },
    end: () => void context.close(),
  };
}

function record(stream: MediaStream): Recording {
  const mimeType = TYPES.find((type) => MediaRecorder.isTypeSupported(type));
  const recording = new MediaRecorder(stream, { mimeType });
  const parts: Blob[] = [];
  recording.ondataavailable = ({ data }) => parts.push(data);
  // Listened for from the beginning: the recorder also stops by itself when its track ends, and
  // `end` must not miss that.
  const isOver = new Promise((resolve) => {
    recording.onstop = resolve;
  });
  const { level, end: endMeter } = meter(stream);
  recording.start();
  const startedAt = performance.now();
  let takenAt: number | null = null;
  const taken = new Promise<void>((resolve) => {
    const [track] = stream.getTracks();
    // A track that is ended by its own `stop()` doesn't fire this, so `close` doesn't count as the
    // microphone being taken.
    track?.addEventListener("ended", () => {
      takenAt = performance.now();
      resolve();
    });
  });
  const end = async () => {
    if (recording.state !== "inactive") recording.stop();
    close(stream); // at once, whatever the rest takes
    endMeter();
    // The last data comes before the stop event, so `parts` is complete from here on.
    await isOver;
  };
  return {
    level,
    taken,
    async stop() {
      // Measured before `end`, or waiting for the recorder would count as sound.
      const durationMs = (takenAt ?? performance.now()) - startedAt;
      await end();
      const sound = new Blob(parts);
      if (sound.size === 0) return null;
      const uri = `${files.cacheDirectory}recording-${crypto.randomUUID()}.m4a`;
      await files.writeBytes(uri, new Uint8Array(await sound.arrayBuffer()));
      return { uri, durationMs };
    },
    discard: end,
  };
}

export const recorder: Recorder = {
  requestAccess: () =>
    guarded("recorder", "requestAccess", () =>
      open().then(
        (stream) => {
          // It was opened only to make the browser ask.
          close(stream);
          return true;
        },
        () => false,
      ),
    ),

  start: () =>
    guarded("recorder", "start", async () => {
      const stream = await open();
      try {
        return record(stream);
      } catch (error) {
        // Nobody has got a recording that could close it.
        close(stream);
        throw error;
      }
    }),
};
