import * as groupCalls from "@/calls/group";
import { linkTo } from "@/calls/group/links";
import * as oneToOne from "@/calls/oneToOne";
import { CALL_WAKE_TASK, registerCallWakeTask } from "@/calls/wakeTask";
import { hostAlerts } from "@/components/themedAlert";
import { shownCallService } from "@/platform/callService/index.node";
import { startHeadlessTask } from "@/platform/headlessTasks/index.node";
import {
  breakConnection,
  breakConnections,
  countOpenTracks,
  heardCandidates,
} from "@/platform/webrtc/index.node";
import { handleGroupMessage } from "@/socket/receiving/dispatch";
import { useCall } from "@/store/call";
import { useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";

export { historyIsWritten } from "@/calls/oneToOne/ending";
export { addById } from "@/screens/contacts/adding";

/** Calls, as the phone of a test makes them. */

export const { acceptCall, endCall, startCall, toggleMute } = oneToOne;

/** Microphone, camera and the notification of a running call. */
export const openForCalls = () => ({ tracks: countOpenTracks(), service: shownCallService() });

export { breakConnections, heardCandidates };

/** As when another phone has died, or lost its network. */
export function loseSightOf(orvelId: string): void {
  const peer = linkTo(orvelId)?.peer;
  if (peer) breakConnection(peer.pc);
}

/** A modified app: it stays in its groups, whatever others say. */
export const ignoreGroupNews = (): void => handleGroupMessage.register(async () => "noted");

const titles: string[] = [];
hostAlerts((alert) => void (alert && titles.push(alert.title)));
/** What the user was told, while nobody has answered the first alert. */
export const alertTitles = (): string[] => titles;

/** As the phone's service does, also in a process without a screen. */
export async function startCallWakeTask(): Promise<void> {
  registerCallWakeTask();
  await startHeadlessTask(CALL_WAKE_TASK);
}

/** As the screen that rings does as soon as it shows. */
export async function takePendingAction(): Promise<void> {
  const { pendingAction, pendingActionCallId, callId } = useCall.getState();
  if (pendingAction === "accept" && pendingActionCallId === callId) await oneToOne.acceptCall();
}

export { meetMembers } from "@/calls/group/members";
/** Whatever another app than ours might tell the members of a call. */
export { sendToMembers } from "@/calls/group/signals";

export const { hangupGroupCall, joinGroupCall, toggleGroupCallMute } = groupCalls;

/** With whom the group call has a connection. */
export const heardInGroupCall = (): string[] =>
  useGroupCall
    .getState()
    .participants.filter(({ connected }) => connected)
    .map(({ orvelId }) => orvelId);

/** As the button in the chat of a group, which isn't there for who is out of that. */
export async function startGroupCall(groupId: string): Promise<void> {
  const { identity } = useIdentity.getState();
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  if (!identity || !group) throw new Error("no identity, or no group");
  if (group.removed || group.pending) return;
  await groupCalls.startGroupCall(identity, group);
}
