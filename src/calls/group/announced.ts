/*
 * Turns the heartbeats that group members send about calls into local state: links of the own
 * call, the list of active calls, and a notification. Once opened, a heartbeat takes one of
 * several paths: the own call, a finished one, an end, a second call in the same group, or a call
 * to show. What is learned about a call, such as its starter or whether it is allowed or finished,
 * is kept in knownCalls between signals, so the order of the checks matters.
 */
import {
  dismissGroupCallNotification,
  showGroupCallChannelNotification,
} from "@/notifications/push";
import { useActiveCalls } from "@/store/activeCalls";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { can } from "@/store/groups/roles";
import { useIdentity } from "@/store/identity";
import type { Group } from "@/types/group";
import { isText, parseRecord } from "@/utils/json";
import type { CallSignal } from "../signalRouter";
import { loseMember } from "./ending";
import {
  allowedCalls,
  confirmedIn,
  finishCall,
  hasFinished,
  isFinished,
  keepNotified,
  mayNotify,
  noteOwnCall,
  notifiedCalls,
  starters,
  wasNotified,
} from "./knownCalls";
import { dropMember } from "./links";
import { keyOfMember, meetMembers, otherMembersOf } from "./members";
import { askToGoOver } from "./merging";
import { meetMember } from "./mesh";
import { type OpenedSignal, openSignal, sendToMembers } from "./signals";

/** A heartbeat tells of a call that runs without this phone, or of a member of its own one. */
export function receiveHeartbeat(signal: CallSignal, senderId?: string): void {
  const { callId, groupId } = signal;
  if (!isText(callId) || !isText(groupId)) return;
  const take = (): boolean => {
    const opened = openSignal(signal, otherMembersOf(groupId), senderId);
    if (opened) takeHeartbeat(callId, groupId, opened);
    return opened !== null;
  };
  // Only a sender without a known key is worth a lookup and a second try. If that fails too, the
  // signal is dropped.
  const mayBeStranger = senderId === undefined || !keyOfMember(senderId);
  if (!take() && mayBeStranger) void meetMembers(groupId).then(take);
}

function takeHeartbeat(callId: string, groupId: string, { from, payload }: OpenedSignal): void {
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  if (!group || group.removed) return;
  const isMember = (id: unknown): id is string => isText(id) && group.members.includes(id);
  const { groupName, participants: listed, initiator: told } = parseRecord(payload) ?? {};
  if (!isText(groupName) || !Array.isArray(listed)) return;
  // Duplicates and outsiders go: a, a, x with x not in the group becomes a. The raw list still
  // decides further down whether the call is over, so a list of outsiders alone is no end.
  const participants = [...new Set(listed)].filter(isMember);
  const isIn = participants.includes(from);

  const current = useGroupCall.getState();
  const isInGroupsCall = current.groupId === groupId && isGroupCallRunning();
  if (isInGroupsCall && current.callId === callId) {
    noteOwnCall(groupId, from, callId, isIn);
    if (isIn) meetMember(callId, from);
    else loseMember(from); // who leaves lists the others alone
    return;
  }
  // Asking also notes the time. After an end by somebody else, a first heartbeat at 0 s is
  // refused, and one at 20 s is past RETURNS_AFTER_MS and gets through, unless CALL_STALE_MS has
  // run out in between.
  if (isFinished(callId, from)) {
    const ownId = useIdentity.getState().identity?.orvelId ?? "";
    // Whoever still announces a call that this user ended is told of the end again.
    if (isIn && hasFinished(callId, ownId)) sendToMembers("group_call:hangup", { callId }, [from]);
    return;
  }
  // Has to come before sizeOf counts, which would otherwise miss this sender.
  noteOwnCall(groupId, from, callId, isIn);
  if (listed.length === 0) {
    takeEnd(callId, groupId, from);
    return;
  }

  const known = starters.get(callId);
  // A remembered starter wins over later claims. A told null is kept, for a call whose initiator
  // has left the group; only a missing field makes the sender the initiator.
  const initiator = isMember(known) ? known : told === undefined ? from : told;
  if (initiator !== null && !isMember(initiator)) return;
  starters.set(callId, initiator);
  if (isInGroupsCall) {
    if (isIn) dropMember(from); // has gone over to the other one
    askToGoOver({ callId, groupId, initiator, participants }, from);
    return;
  }
  // One announcer with the right is enough: the mark is remembered for the call, so later
  // heartbeats from members without it pass too.
  if (can(group, from, "call")) allowedCalls.set(callId, true);
  if (!allowedCalls.get(callId)) return;

  const { upsert, getFresh } = useActiveCalls.getState();
  const shown = getFresh(groupId, Date.now());
  const sizeOf = (id: string) => confirmedIn({ callId: id, groupId }, group.members).length;
  // Only a strictly larger call keeps its place: with 3 confirmed against 2 the shown one stays,
  // with 2 against 2 the announced one replaces it.
  if (shown && shown.callId !== callId && sizeOf(shown.callId) > sizeOf(callId)) return;
  upsert({ callId, groupId, initiator, participants, lastHeartbeat: Date.now() });

  // mayNotify uses up the sender's minute, so it is asked last, and not for a call already
  // notified.
  if (notifiedCalls.get(callId) || !mayNotify(groupId, from)) return;
  // Set before the asynchronous part, or another member's heartbeat arriving during it could
  // notify again.
  notifiedCalls.set(callId, true);
  void notifyOnce(callId, group).catch(() => {});
}

async function notifyOnce(callId: string, { id, name }: Group): Promise<void> {
  if (await wasNotified(callId)) return;
  if (!(id in useActiveCalls.getState().calls)) return; // it has ended meanwhile
  const noteShown = () => void keepNotified(callId).catch(() => {});
  await showGroupCallChannelNotification(id, name, callId, noteShown);
}

function takeEnd(callId: string, groupId: string, from: string): void {
  const { calls, remove } = useActiveCalls.getState();
  const known = calls[groupId];
  // Its notification can be all that is left of it, after the app was closed.
  if (!known) void dismissGroupCallNotification(groupId, callId);
  if (known?.callId !== callId) return;
  // Only the initiator or somebody in the stored list can end the call; an empty list from another
  // member leaves it shown.
  if (known.initiator !== from && !known.participants.includes(from)) return;
  remove(groupId);
  finishCall(callId, from);
}
