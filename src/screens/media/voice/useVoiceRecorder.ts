import { useEffect, useMemo, useRef, useState } from "react";
import { files } from "@/platform/files";
import { recorder } from "@/platform/recorder";
import type { RecordedFile, Recording } from "@/platform/recorder/types";
import { messageOf } from "@/utils/messageOf";
import { withPickingGuard } from "@/utils/picking";
import { acquireRecording, finishRecording, releaseRecording } from "./recordingLock";

type Phase = "idle" | "starting" | "recording" | "recorded";

interface Failure {
  error: "denied" | "failed";
  reason?: string;
}

export const LEVEL_BARS = 30;
export const RESTING_LEVEL = 0.15;
const LEVEL_PERIOD_MS = 80;
const FLOOR_DB = -60;
const AT_REST: readonly number[] = Array(LEVEL_BARS).fill(RESTING_LEVEL);

/** From 0 to 1. */
export const levelOf = (db: number): number =>
  Math.min(1, Math.max(0, (db - FLOOR_DB) / -FLOOR_DB));

/**
 * One recording at a time. The microphone is let go when the screen closes, also while the user is
 * still being asked for it. A file that `stop` has given is the caller's: to send, or to `discard`.
 */
export function useVoiceRecorder() {
  const [phase, setPhase] = useState<Phase>("idle");
  const [durationMs, setDurationMs] = useState(0);
  const [levels, setLevels] = useState(AT_REST);
  const [failure, setFailure] = useState<Failure | null>(null);
  const held = useRef<{
    /** From a start until all is as before it; another one has nothing to say any more. */
    run: symbol | null;
    recording: Recording | null;
    file: RecordedFile | null;
  }>({ run: null, recording: null, file: null });

  const actions = useMemo(() => {
    const own = held.current;
    const rest = (reason: Failure | null = null) => {
      own.run = null;
      setPhase("idle");
      setDurationMs(0);
      setFailure(reason);
    };
    const fail = (error: unknown) => rest({ error: "failed", reason: messageOf(error) });
    /** What is recorded now, or would be in a moment. */
    const endRecording = async () => {
      const { recording } = own;
      own.run = null;
      own.recording = null;
      if (recording) await releaseRecording(recording);
    };
    return {
      async start(): Promise<void> {
        if (own.run) return;
        const run = Symbol();
        own.run = run;
        setFailure(null);
        setLevels(AT_REST);
        setPhase("starting");
        try {
          const isGranted = await withPickingGuard(recorder.requestAccess);
          if (own.run !== run) return;
          if (!isGranted) return rest({ error: "denied" });
          const recording = await acquireRecording();
          if (own.run !== run) return void releaseRecording(recording);
          own.recording = recording;
          setPhase("recording");
        } catch (error) {
          if (own.run === run) fail(error);
        }
      },

      async stop(): Promise<RecordedFile | null> {
        const { recording, run } = own;
        if (!recording) return null;
        own.recording = null;
        try {
          const file = await finishRecording(recording);
          if (own.run !== run) {
            await files.remove(file.uri).catch(() => {});
            return null;
          }
          own.file = file;
          setDurationMs(file.durationMs);
          setPhase("recorded");
          return file;
        } catch (error) {
          if (own.run === run) fail(error);
          return null;
        }
      },

      async discard(): Promise<void> {
        const { file } = own;
        own.file = null;
        const ending = endRecording();
        rest();
        await ending;
        if (file) await files.remove(file.uri).catch(() => {});
      },
      endRecording,
    };
  }, []);

  useEffect(() => {
    if (phase !== "recording") return;
    const startedAt = performance.now();
    const timer = setInterval(() => {
      const { recording } = held.current;
      if (!recording) return; // it is being stopped
      setDurationMs(performance.now() - startedAt);
      try {
        const level = levelOf(recording.level());
        setLevels((before) => [...before.slice(1), level]);
      } catch {} // it was ended by another one
    }, LEVEL_PERIOD_MS);
    return () => clearInterval(timer);
  }, [phase]);

  useEffect(() => () => void actions.endRecording(), [actions]);

  const { start, stop, discard } = actions;
  const { error = null, reason } = failure ?? {};
  return { phase, durationMs, levels, error, reason, start, stop, discard };
}
