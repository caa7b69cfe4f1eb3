import { openTarget } from "@/notifications/push/openTarget";
import { isCallRunning, useCall } from "@/store/call";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";

/** One call at a time, of either kind. */
export const isAnyCallRunning = (): boolean => isCallRunning() || isGroupCallRunning();

/** In place of another one. False when there is none. */
export function showRunningCall(): boolean {
  if (isCallRunning()) {
    useCall.getState().setMinimized(false);
    return true;
  }
  const { groupId, setMinimized } = useGroupCall.getState();
  if (!isGroupCallRunning() || !groupId) return false;
  setMinimized(false);
  openTarget({ groupId });
  return true;
}
