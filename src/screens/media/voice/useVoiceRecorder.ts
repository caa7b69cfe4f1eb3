import { useEffect, useMemo, useRef, useState } from "react";
import { appState } from "@/platform/appState";
import { files } from "@/platform/files";
import { recorder } from "@/platform/recorder";
import type { Recording } from "@/platform/recorder/types";
import { isPicking, withPickingGuard } from "@/utils/picking";
import { acquireRecording, finishRecording, releaseRecording } from "./recordingLock";

type Phase = "idle" | "starting" | "recording" | "recorded";
interface RecordedFile {
  uri: string;
  durationMs: number;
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
 * One recording at a time. The microphone is let go when the screen closes or the app is left, also
 * while the user is still being asked for it. What wasn't taken by then is deleted.
 */
export function useVoiceRecorder() {
  const [phase, setPhase] = useState<Phase>("idle");
  const [durationMs, setDurationMs] = useState(0);
  const [fileUri, setFileUri] = useState<string | null>(null);
  const [levels, setLevels] = useState(AT_REST);
  const [error, setError] = useState<"denied" | "failed" | null>(null);
  const held = useRef<{ recording: Recording | null; file: RecordedFile | null; run: number }>({
    recording: null,
    file: null,
    run: 0,
  });

  const actions = useMemo(() => {
    const own = held.current;
    const end = (next: Phase, reason: typeof error = null) => {
      setPhase(next);
      setError(reason);
    };
    const letGo = async () => {
      own.run += 1; // whatever was begun before has nothing to say any more
      const { recording, file } = own;
      own.recording = null;
      own.file = null;
      if (recording) await releaseRecording(recording);
      if (file) await files.remove(file.uri).catch(() => {});
    };
    return {
      async start() {
        await letGo();
        const { run } = own;
        const isOver = () => own.run !== run;
        setDurationMs(0);
        setLevels(AT_REST);
        end("starting");
        try {
          const isGranted = await withPickingGuard(() => recorder.requestAccess());
          if (isOver()) return;
          if (!isGranted) return end("idle", "denied");
          const recording = await acquireRecording();
          if (isOver()) return void releaseRecording(recording);
          own.recording = recording;
          end("recording");
        } catch {
          if (!isOver()) end("idle", "failed");
        }
      },

      async stop(): Promise<RecordedFile | null> {
        const { recording, run } = own;
        if (!recording) return null;
        own.recording = null;
        const file = await finishRecording(recording).catch(() => null);
        if (own.run !== run) {
          if (file) await files.remove(file.uri).catch(() => {});
          return null;
        }
        if (!file) {
          end("idle", "failed");
          return null;
        }
        own.file = file;
        setFileUri(file.uri);
        setDurationMs(file.durationMs);
        end("recorded");
        return file;
      },

      async discard() {
        end("idle");
        setDurationMs(0);
        await letGo();
      },

      /** The file is the caller's from now on. */
      take(): RecordedFile | null {
        const { file } = own;
        own.file = null;
        return file;
      },
      letGo,
    };
  }, []);

  useEffect(() => {
    if (phase !== "recording") return;
    const startedAt = Date.now();
    const timer = setInterval(() => {
      setDurationMs(Date.now() - startedAt);
      const level = levelOf(held.current.recording?.level() ?? FLOOR_DB);
      setLevels((before) => [...before.slice(1), level]);
    }, LEVEL_PERIOD_MS);
    return () => clearInterval(timer);
  }, [phase]);

  useEffect(() => {
    const stopListening = appState.onChange((status) => {
      if (status !== "background" || isPicking()) return;
      if (held.current.recording) void actions.stop(); // what was said until now is kept
    });
    return () => {
      stopListening();
      void actions.letGo();
    };
  }, [actions]);

  const { start, stop, discard, take } = actions;
  return { phase, durationMs, levels, error, fileUri, start, stop, discard, take };
}
