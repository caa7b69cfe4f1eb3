import { recorder } from "@/platform/recorder";
import type { Recording } from "@/platform/recorder/types";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";

/** There is one microphone: whoever starts to record ends what is recorded elsewhere in the app. */

let active: Recording | null = null;

const release = async (): Promise<void> => {
  const ended = active;
  active = null;
  await ended?.discard().catch(() => {});
};

export const acquireRecording = (): Promise<Recording> =>
  inTurn(locks.microphone, async () => {
    await release();
    active = await recorder.start();
    return active;
  });

/** Ends it if it is still the active one. */
export const releaseRecording = (recording: Recording): Promise<void> =>
  inTurn(locks.microphone, async () => {
    if (active === recording) await release();
  });

/** Null when it was ended by somebody else. */
export const finishRecording = (
  recording: Recording,
): Promise<{ uri: string; durationMs: number } | null> =>
  inTurn(locks.microphone, async () => {
    if (active !== recording) return null;
    active = null;
    return recording.stop();
  });
