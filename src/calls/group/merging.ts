import { useActiveCalls } from "@/store/activeCalls";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { startHeartbeat } from "./heartbeat";
import { confirmedIn, notifiedCalls, remember } from "./knownCalls";
import { closeAllLinks, MAX_OTHERS } from "./links";
import { callMembers, otherMembersOf } from "./members";
import { sendToMember } from "./signals";

/**
 * One call in a group. Two can begin at once, or while some can't hear of the first. Whoever should go
 * over asks there for a connection, and talks on until somebody answers.
 */

interface OtherCall {
  callId: string;
  groupId: string;
  initiator: string | null;
  /** As one of them lists them. */
  participants: readonly string[];
}

const asked = remember<OtherCall>();

/** Who is alone goes to those who talk. Else the lower ID decides, and so the same on all phones. */
function isBetter(other: OtherCall): boolean {
  const { callId, groupId, participants } = useGroupCall.getState();
  if (!callId || !isGroupCallRunning() || groupId !== other.groupId) return false;
  if (other.participants.length > MAX_OTHERS) return false;
  const isAlone = !participants.some(({ connected }) => connected);
  // One member can list everybody to end the talk of others.
  const there = isAlone ? other.participants : confirmedIn(other, otherMembersOf(groupId));
  const isAloneThere = there.length < 2;
  return isAlone === isAloneThere ? other.callId < callId : isAlone;
}

/** Somebody says to be in another call of the group than the user. */
export function askToGoOver(other: OtherCall, memberId: string): void {
  if (!isBetter(other)) return;
  asked.set(other.callId, other);
  sendToMember("group_call:accept", other.callId, memberId);
}

/** Before an offer is dealt with: it may be the answer. */
export function goOverIfAsked(callId: string): void {
  const call = asked.get(callId);
  if (!call || !useGroupCall.getState().localStream || !isBetter(call)) return;
  asked.delete(callId);
  moveCall(call);
}

/** The microphone stays open. Those who were in the old call hear where the user is now. */
export function moveCall({ callId, groupId, initiator }: Omit<OtherCall, "participants">): void {
  const { groupName, moveTo } = useGroupCall.getState();
  notifiedCalls.set(callId, true);
  closeAllLinks();
  moveTo(callId, initiator);
  useActiveCalls.getState().remove(groupId);
  startHeartbeat({ callId, groupId, groupName: groupName ?? groupId, members: callMembers() });
}
