import { isCallRunning, useCall } from "@/store/call";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { usePreferences } from "@/store/preferences";
import { withTimeLimit } from "@/utils/timeLimit";
import { hangupGroupCall } from "./group/ending";
import { endCall } from "./oneToOne/ending";
import { signalsHaveLeft } from "./signalRouter";

/** The user waits for it, and the other one notices by the silence, too. */
const GOODBYE_LIMIT_MS = 1_500;

/** A call belongs to its profile: to be called before that is left. Nobody sees whom it was with. */
export function endAllCalls(): void {
  if (isCallRunning()) endCall();
  if (isGroupCallRunning()) hangupGroupCall();
  useCall.getState().reset();
  useGroupCall.getState().reset();
}

/** While the profile can still say so to the others. Never fails. */
export async function endAllCallsAndTell(): Promise<void> {
  endAllCalls();
  await withTimeLimit(GOODBYE_LIMIT_MS, "given up", signalsHaveLeft).catch(() => {});
}

/** The decoy knows of no call. */
usePreferences.subscribe(({ duressActive }, before) => {
  if (duressActive && !before.duressActive) endAllCalls();
});
