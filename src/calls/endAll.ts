import { withTimeLimit } from "@/platform/time/timeLimit";
import { isCallRunning, useCall } from "@/store/call";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { usePreferences } from "@/store/preferences";
import { hangupGroupCall } from "./group/ending";
import { forgetWantedCall } from "./group/wanted";
import { endCall, historyIsWritten } from "./oneToOne/ending";
import { signalsHaveLeft } from "./signalRouter";

/** The user waits for it, and the other one notices by the silence, too. */
const GOODBYE_LIMIT_MS = 1_500;

/** A call belongs to its profile: to be called before that is left. Nobody sees whom it was with. */
export function endAllCalls(): void {
  if (isCallRunning()) endCall();
  if (isGroupCallRunning()) hangupGroupCall();
  useCall.getState().reset();
  useGroupCall.getState().reset();
  forgetWantedCall();
}

/** While the profile can still say so to the others, and write it down. Never fails. */
export async function endAllCallsAndTell(): Promise<void> {
  endAllCalls();
  const end = () => Promise.all([signalsHaveLeft(), historyIsWritten()]);
  await withTimeLimit(GOODBYE_LIMIT_MS, "given up", end).catch(() => {});
}

/** Of somebody who is about to be removed. What is written down of it is there by then, and goes as well. */
export async function endCallWith(orvelId: string): Promise<void> {
  if (!isCallRunning() || useCall.getState().peer !== orvelId) return;
  endCall();
  await historyIsWritten();
  await withTimeLimit(GOODBYE_LIMIT_MS, "given up", signalsHaveLeft).catch(() => {});
}

/** The decoy knows of no call, however it is opened. */
usePreferences.subscribe(({ duressActive }, before) => {
  if (duressActive && !before.duressActive) endAllCalls();
});
