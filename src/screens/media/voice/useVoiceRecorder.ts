import { useEffect, useMemo, useRef, useState } from "react";
import { themedAlert } from "@/components/themedAlert";
import { useWhenLeft } from "@/components/useWhenLeft";
import { reasonOf } from "@/i18n/reasonOf";
import { files } from "@/platform/files";
import { isPicking, withPickingGuard } from "@/platform/pickers/picking";
import { recorder } from "@/platform/recorder";
import type { RecordedFile, Recording } from "@/platform/recorder/types";
import { translate } from "@/runtime/services";
import { isCallRunning, useCall } from "@/store/call";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { acquireRecording, finishRecording, releaseRecording } from "./recordingLock";

type Phase = "idle" | "starting" | "recording" | "recorded";

export const LEVEL_BARS = 30;
export const RESTING_LEVEL = 0.15;
const LEVEL_PERIOD_MS = 80;
const FLOOR_DB = -60;
/** Whoever stops sooner has touched the button by mistake. */
const SHORTEST_MS = 1_000;
const AT_REST: readonly number[] = Array(LEVEL_BARS).fill(RESTING_LEVEL);

/** From 0 to 1. */
export const levelOf = (db: number): number =>
  Math.min(1, Math.max(0, (db - FLOOR_DB) / -FLOOR_DB));

const tellDenied = (): void =>
  themedAlert(
    translate("voiceRecorder.permissionTitle"),
    translate("voiceRecorder.permissionMessage"),
  );

/**
 * One recording at a time. The microphone is let go when the screen closes, also while the user is
 * still being asked for it, and the file goes with the screen unless somebody has taken it.
 */
export function useVoiceRecorder() {
  const [phase, setPhase] = useState<Phase>("idle");
  const [durationMs, setDurationMs] = useState(0);
  const [levels, setLevels] = useState(AT_REST);
  const [file, setFile] = useState<RecordedFile | null>(null);
  /** The recording ended because the phone took the microphone away. */
  const [wasTaken, setWasTaken] = useState(false);
  const held = useRef<{
    /** From a start until all is as before it; another one has nothing to say any more. */
    run: symbol | null;
    recording: Recording | null;
    startedAt: number;
    file: RecordedFile | null;
  }>({ run: null, recording: null, startedAt: 0, file: null });

  const actions = useMemo(() => {
    const own = held.current;
    const rest = () => {
      own.run = null;
      setPhase("idle");
      setDurationMs(0);
      setFile(null);
      setWasTaken(false);
    };
    const fail = (error: unknown) => {
      rest();
      themedAlert(translate("common.error"), reasonOf(error));
    };
    /** What is recorded now, or would be in a moment, and what was. */
    const end = async () => {
      const { recording, file: recorded } = own;
      own.run = own.recording = own.file = null;
      if (recording) await releaseRecording(recording);
      if (recorded) await files.remove(recorded.uri).catch(() => {});
    };
    const stop = async (): Promise<void> => {
      const { recording, run, startedAt } = own;
      if (!recording) return;
      own.recording = null;
      const isShort = performance.now() - startedAt < SHORTEST_MS;
      try {
        const recorded = await finishRecording(recording);
        if (own.run !== run) {
          if (recorded) await files.remove(recorded.uri).catch(() => {});
          return;
        }
        if (!recorded) return isShort ? rest() : fail(new Error("nothing_recorded"));
        own.file = recorded;
        setFile(recorded);
        setDurationMs(recorded.durationMs);
        setPhase("recorded");
      } catch (error) {
        if (own.run === run) fail(error);
      }
    };
    return {
      end,
      stop,

      async start(): Promise<void> {
        if (own.run) return;
        const run = Symbol();
        own.run = run;
        setLevels(AT_REST);
        setPhase("starting");
        try {
          const isGranted = await withPickingGuard(recorder.requestAccess);
          if (own.run !== run) return;
          if (!isGranted) {
            rest();
            return tellDenied();
          }
          const recording = await acquireRecording();
          if (own.run !== run) return void releaseRecording(recording);
          own.recording = recording;
          own.startedAt = performance.now();
          setPhase("recording");
          void recording.taken.then(() => {
            if (own.recording !== recording) return;
            setWasTaken(true);
            void stop();
          });
        } catch (error) {
          if (own.run === run) fail(error);
        }
      },

      async discard(): Promise<void> {
        const ending = end();
        rest();
        await ending;
      },

      /** Hands the file over, once. `take` answers false when it doesn't want it. */
      give(take: (recorded: RecordedFile) => boolean): void {
        if (own.file && take(own.file)) own.file = null;
      },
    };
  }, []);

  useEffect(() => {
    if (phase !== "recording") return;
    const timer = setInterval(() => {
      const { recording, startedAt } = held.current;
      if (!recording) return; // it is being stopped
      setDurationMs(performance.now() - startedAt);
      try {
        const level = levelOf(recording.level());
        setLevels((before) => [...before.slice(1), level]);
      } catch {} // it was ended by another one
    }, LEVEL_PERIOD_MS);
    return () => clearInterval(timer);
  }, [phase]);

  const { start, stop, discard, give, end } = actions;
  useEffect(() => {
    if (phase !== "starting" && phase !== "recording") return;
    // What somebody says in a call that begins isn't a part of it.
    const isInCall = () => isCallRunning() || isGroupCallRunning();
    let wasInCall = isInCall();
    const endForCall = () => {
      const hasBegun = isInCall() && !wasInCall;
      wasInCall = isInCall();
      if (hasBegun) void (phase === "recording" ? stop() : discard());
    };
    const stopFollowing = useCall.subscribe(endForCall);
    const stopFollowingGroups = useGroupCall.subscribe(endForCall);
    return () => {
      stopFollowing();
      stopFollowingGroups();
    };
  }, [phase, stop, discard]);
  // Nobody sees any more that the microphone is on.
  useWhenLeft(() => {
    if (phase === "recording") void stop();
    else if (phase === "starting" && !isPicking()) void discard();
  });
  useEffect(() => () => void end(), [end]);

  return { phase, durationMs, levels, file, wasTaken, start, stop, discard, give };
}
