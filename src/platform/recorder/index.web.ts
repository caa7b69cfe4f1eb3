import { files } from "../files";
import type { Recorder } from "./types";

/** Chromium can't write AAC, but this is the right container. */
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
      const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length;
      return power > 0 ? Math.max(SILENCE_DB, 10 * Math.log10(power)) : SILENCE_DB;
    },
    end: () => void context.close(),
  };
}

export const recorder: Recorder = {
  async requestAccess() {
    try {
      close(await open());
      return true;
    } catch {
      return false;
    }
  },

  async start() {
    const stream = await open();
    const mimeType = TYPES.find((type) => MediaRecorder.isTypeSupported(type));
    const recording = new MediaRecorder(stream, { mimeType });
    const parts: Blob[] = [];
    recording.ondataavailable = ({ data }) => parts.push(data);
    const { level, end: endMeter } = meter(stream);
    const startedAt = performance.now();
    recording.start();
    const end = async () => {
      endMeter();
      const isOver = new Promise((resolve) => {
        recording.onstop = resolve;
      });
      if (recording.state !== "inactive") {
        recording.stop();
        await isOver;
      }
      close(stream);
    };
    return {
      level,
      async stop() {
        const durationMs = performance.now() - startedAt;
        await end();
        const uri = `${files.cacheDirectory}recording_${Date.now()}.m4a`;
        await files.writeBytes(uri, new Uint8Array(await new Blob(parts).arrayBuffer()));
        return { uri, durationMs };
      },
      discard: end,
    };
  },
};
