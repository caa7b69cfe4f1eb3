import { showGroupCallChannelNotification } from "@/notifications/push";
import { useActiveCalls } from "@/store/activeCalls";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { isText, parseRecord } from "@/utils/json";
import type { CallSignal } from "../signalRouter";
import { loseMember } from "./ending";
import { finishedCalls, notifiedCalls } from "./knownCalls";
import { meetMember } from "./mesh";
import { openSignal, otherMembersOf } from "./signals";

/** A heartbeat tells of a call that runs without this phone, or of a member of its own one. */
export function receiveHeartbeat(signal: CallSignal, senderId?: string): void {
  const { callId, groupId } = signal;
  if (!isText(callId) || !isText(groupId)) return;
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  if (!group || group.removed) return;
  const opened = openSignal(signal, otherMembersOf(groupId), senderId);
  const { groupName, participants: listed, initiator: told } = parseRecord(opened?.payload) ?? {};
  if (!opened || !isText(groupName) || !Array.isArray(listed)) return;
  const { from } = opened;
  const participants = [...new Set(listed)].filter((id) => group.members.includes(id));

  if (callId === useGroupCall.getState().callId && isGroupCallRunning()) {
    if (participants.includes(from)) meetMember(callId, from);
    else loseMember(from); // who leaves lists the others alone
    return;
  }
  const { calls, upsert, remove } = useActiveCalls.getState();
  const known = calls[groupId]?.callId === callId ? calls[groupId] : undefined;
  if (listed.length === 0) {
    if (known) remove(groupId);
    if (known?.initiator === from) finishedCalls.add(callId);
    return;
  }
  const initiator = isText(told) ? told : (known?.initiator ?? from);
  if (finishedCalls.has(callId) || !group.members.includes(initiator)) return;
  upsert({ callId, groupId, initiator, participants, lastHeartbeat: Date.now() });
  if (notifiedCalls.has(callId)) return;
  notifiedCalls.add(callId);
  void showGroupCallChannelNotification(groupId, groupName, callId).catch(() => {});
}
