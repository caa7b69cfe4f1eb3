import { showAlert, translate } from "@/runtime/services";
import { useActiveCalls } from "@/store/activeCalls";
import { useContacts } from "@/store/contacts";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { closeStream } from "@/webrtc/callPeer";
import { doubtTurnConfig } from "@/webrtc/turn";
import { setIdleAudioMode, stopInCallAudio } from "../audio";
import { stopCallService } from "../callService";
import { isUnheard } from "../reachRelay";
import { wakeOnceMore } from "../signalRouter";
import { announceLeaving, stopHeartbeat } from "./heartbeat";
import { finishCall } from "./knownCalls";
import { closeAllLinks, dropMember, hasMet } from "./links";
import { isBlocked, otherMembersOf } from "./members";
import { sendToMember, sendToMembers } from "./signals";

/** How long "Call ended" stands. */
const ENDED_SHOWN_MS = 800;

const participantIds = (): string[] =>
  useGroupCall.getState().participants.map(({ orvelId }) => orvelId);

/** Ends for everybody when its user leaves. */
const isOwnCall = (): boolean =>
  useGroupCall.getState().initiator === useIdentity.getState().identity?.orvelId;

function tellParticipants(callId: string): void {
  sendToMembers("group_call:hangup", { callId }, participantIds());
}

/** Leaves the call, which ends for everybody when it is the user's own. */
export function hangupGroupCall(): void {
  const { callId, groupId, groupName, initiator } = useGroupCall.getState();
  if (!callId || !isGroupCallRunning()) return;
  if (isUnheard(callId)) return void endGroupCallLocally();
  tellParticipants(callId);
  const remaining = isOwnCall() ? [] : participantIds();
  if (remaining.length === 0) wakeOnceMore(callId);
  if (groupId) {
    const group = useGroups.getState().groups.find(({ id }) => id === groupId);
    const name = group?.name || groupName || groupId;
    const members = group ? otherMembersOf(groupId) : participantIds();
    announceLeaving({ callId, groupId, groupName: name, members }, remaining);
    if (remaining.length > 0 && !group?.removed) {
      const call = { callId, groupId, initiator, participants: remaining };
      useActiveCalls.getState().upsert({ ...call, lastHeartbeat: Date.now() }); // to come back
    }
  }
  if (isOwnCall() && initiator) finishCall(callId, initiator);
  endGroupCallLocally();
}

/** The others know already. */
export function endGroupCallLocally(): void {
  const { callId, setStatus } = useGroupCall.getState();
  releaseGroupCall();
  setStatus("ended");
  setTimeout(() => {
    const now = useGroupCall.getState(); // the user may be back in the same call
    if (now.callId === callId && now.status === "ended") now.reset();
  }, ENDED_SHOWN_MS);
}

/** Microphone, connections and services. */
export function releaseGroupCall(): void {
  const { localStream, setLocalStream } = useGroupCall.getState();
  stopHeartbeat();
  closeAllLinks();
  if (localStream) closeStream(localStream);
  setLocalStream(null);
  stopInCallAudio();
  void setIdleAudioMode();
  stopCallService();
}

/** No connection has come about, or stayed. Whether the call goes on without this phone isn't known. */
export function failGroupCall(title: string, text: string): void {
  const { callId } = useGroupCall.getState();
  if (callId && !isOwnCall()) tellParticipants(callId); // it would end for those who still talk
  doubtTurnConfig();
  endGroupCallLocally();
  showAlert(translate(title), translate(text));
}

/** Somebody has hung up, or has to go. Only who was in the call can end it that way. */
export function loseMember(orvelId: string): void {
  const { callId, initiator } = useGroupCall.getState();
  const wasIn = hasMet(orvelId) || participantIds().includes(orvelId);
  dropMember(orvelId);
  if (!wasIn || !callId || orvelId !== initiator) return;
  finishCall(callId, orvelId);
  endGroupCallLocally();
}

/** Whoever is no longer in the group isn't in its call either. */
useGroups.subscribe(({ groups }) => {
  if (!isGroupCallRunning()) return;
  const { groupId, initiator, setInitiator } = useGroupCall.getState();
  const group = groups.find(({ id }) => id === groupId);
  const isIn = (orvelId = "") =>
    Boolean(group && !group.removed && group.members.includes(orvelId));
  if (!isIn(useIdentity.getState().identity?.orvelId)) return hangupGroupCall();
  for (const orvelId of participantIds()) {
    if (!isIn(orvelId) && isGroupCallRunning()) loseMember(orvelId);
  }
  if (initiator && !isIn(initiator)) setInitiator(null); // has left before, and the others talk on
});

/** Whoever is blocked is heard no more, and hears nothing. */
useContacts.subscribe(({ contacts }, before) => {
  if (contacts === before.contacts || !isGroupCallRunning()) return;
  const { callId } = useGroupCall.getState();
  for (const orvelId of participantIds().filter(isBlocked)) {
    if (callId) sendToMember("group_call:decline", callId, orvelId);
    dropMember(orvelId);
  }
});
