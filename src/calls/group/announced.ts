import { showGroupCallChannelNotification } from "@/notifications/push";
import { useActiveCalls } from "@/store/activeCalls";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { isText, parseRecord } from "@/utils/json";
import type { CallSignal } from "../signalRouter";
import { loseMember } from "./ending";
import {
  confirmedIn,
  finishCall,
  isFinished,
  mayNotify,
  noteOwnCall,
  notifiedCalls,
  starters,
} from "./knownCalls";
import { keyOfMember, meetMembers, otherMembersOf } from "./members";
import { meetMember } from "./mesh";
import { type OpenedSignal, openSignal } from "./signals";

/** A heartbeat tells of a call that runs without this phone, or of a member of its own one. */
export function receiveHeartbeat(signal: CallSignal, senderId?: string): void {
  const { callId, groupId } = signal;
  if (!isText(callId) || !isText(groupId)) return;
  const take = (): boolean => {
    const opened = openSignal(signal, otherMembersOf(groupId), senderId);
    if (opened) takeHeartbeat(callId, groupId, opened);
    return opened !== null;
  };
  const mayBeStranger = senderId === undefined || !keyOfMember(senderId);
  if (!take() && mayBeStranger) void meetMembers(groupId).then(take);
}

function takeHeartbeat(callId: string, groupId: string, { from, payload }: OpenedSignal): void {
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  if (!group || group.removed) return;
  const { groupName, participants: listed, initiator: told } = parseRecord(payload) ?? {};
  if (!isText(groupName) || !Array.isArray(listed)) return;
  const participants = [...new Set(listed)].filter((id) => group.members.includes(id));

  if (callId === useGroupCall.getState().callId && isGroupCallRunning()) {
    if (participants.includes(from)) meetMember(callId, from);
    else loseMember(from); // who leaves lists the others alone
    return;
  }
  if (isFinished(callId, from)) return;
  noteOwnCall(groupId, from, callId, participants.includes(from));
  const { calls, upsert, remove, getFresh } = useActiveCalls.getState();
  if (listed.length === 0) {
    const known = calls[groupId]?.callId === callId ? calls[groupId] : undefined;
    if (!known || !(known.initiator === from || known.participants.includes(from))) return;
    remove(groupId);
    finishCall(callId, from);
    return;
  }
  const initiator = starters.get(callId) ?? (isText(told) ? told : from);
  if (!group.members.includes(initiator)) return;
  starters.set(callId, initiator);
  const shown = getFresh(groupId, Date.now());
  const sizeOf = (id: string) => confirmedIn({ callId: id, groupId }, group.members).length;
  if (shown && shown.callId !== callId && sizeOf(shown.callId) > sizeOf(callId)) return;
  upsert({ callId, groupId, initiator, participants, lastHeartbeat: Date.now() });
  if (notifiedCalls.get(callId) || !mayNotify(groupId, from)) return;
  notifiedCalls.set(callId, true);
  void showGroupCallChannelNotification(groupId, groupName, callId).catch(() => {});
}
