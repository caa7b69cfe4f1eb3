import { recorder } from "@/platform/recorder";
import type { RecordedFile, Recording } from "@/platform/recorder/types";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";

/** There is one microphone: whoever starts to record ends what is recorded elsewhere in the app. */

/** One that doesn't answer must not keep the next recording from starting for good. */
const LIMIT_MS = 15_000;

let active: Recording | null = null;

const limited = <T>(work: () => Promise<T>): Promise<T> =>
  withTimeLimit(LIMIT_MS, "microphone_silent", work);

async function release(): Promise<void> {
  const ended = active;
  active = null;
  if (ended) await limited(ended.discard).catch(() => {});
}

export const acquireRecording = (): Promise<Recording> =>
  inTurn(locks.microphone, async () => {
    await release();
    const starting = recorder.start();
    try {
      active = await limited(() => starting);
      return active;
    } catch (error) {
      void starting.then((late) => late.discard()).catch(() => {});
      throw error;
    }
  });

/** Ends it if it is still the active one. */
export const releaseRecording = (recording: Recording): Promise<void> =>
  inTurn(locks.microphone, async () => {
    if (active === recording) await release();
  });

/** Null when there was no sound yet. Fails when somebody else has ended it. */
export const finishRecording = (recording: Recording): Promise<RecordedFile | null> =>
  inTurn(locks.microphone, async () => {
    if (active !== recording) throw new Error("recording_replaced");
    active = null;
    return limited(recording.stop);
  });
