import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { runAt } from "@/platform/time/timers";
import { showAlert, translate } from "@/runtime/services";
import { isConnected } from "@/socket/relaySocket";
import { useActiveCalls } from "@/store/activeCalls";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { can } from "@/store/groups/roles";
import { useIdentity } from "@/store/identity";
import { isDuress } from "@/store/shownData";
import type { Group } from "@/types/group";
import { closeStream, openMedia } from "@/webrtc/callPeer";
import { setCallAudioMode, startInCallAudio } from "../audio";
import { startCallService } from "../callService";
import { reachRelayFor } from "../reachRelay";
import { showRunningCall } from "../running";
import { failGroupCall, releaseGroupCall } from "./ending";
import { beat, startHeartbeat } from "./heartbeat";
import { confirmedIn, notifiedCalls } from "./knownCalls";
import { allLinks, MAX_OTHERS } from "./links";
import { isBlocked, meetMembers, otherMembersOf } from "./members";
import { moveCall } from "./merging";
import { askForLink } from "./mesh";

const CONNECTING_LIMIT_MS = 30_000;
/** For those who would begin a call of their own. */
const ANSWER_LIMIT_MS = 15_000;
const LOOK_UP_LIMIT_MS = 3_000;

const tell = (title: string, text: string): void =>
  showAlert(translate(`groupCall.${title}`), translate(`groupCall.${text}`));

const isOnline = (): boolean => isConnected() && !isDuress();

const isCurrentCall = (callId: string): boolean =>
  useGroupCall.getState().callId === callId && isGroupCallRunning();

/** False when the user has left the call meanwhile, or no connection comes. */
async function awaitRelayFor(callId: string, whyNot: string): Promise<boolean> {
  const isReached = await reachRelayFor(callId);
  if (!isCurrentCall(callId)) return false;
  if (isReached) return true;
  useGroupCall.getState().reset();
  tell("noConnTitle", whyNot);
  return false;
}

/**
 * Joins the call that runs in the group. Else begins one, which rings nobody: the others hear of it, and
 * join when they like.
 */
export async function startGroupCall(identity: Identity, group: Group): Promise<void> {
  if (showRunningCall()) return;
  if (runningCallOf(group.id)) {
    const isSmall = group.members.length <= MAX_OTHERS + 1;
    return joinGroupCall(group.id, isSmall && can(group, identity.orvelId, "call"));
  }
  if (isDuress()) return tell("noConnTitle", "noConnStart");
  const { id: groupId, name: groupName, members } = group;
  const callId = randomUuid();
  const { startOutgoing, setStatus } = useGroupCall.getState();
  startOutgoing(callId, groupId, groupName, [], identity.orvelId);
  setStatus("connecting");
  if (!(await awaitRelayFor(callId, "noConnStart"))) return;
  setStatus("in-call");
  if (await openMicrophoneFor(callId)) startHeartbeat({ callId, groupId, groupName, members });
}

const runningCallOf = (groupId: string) => useActiveCalls.getState().getFresh(groupId, Date.now());

/** The one that runs in the group. Where nobody answers, the user can be the first of a new one. */
export async function joinGroupCall(groupId: string, mayBegin = false): Promise<void> {
  if (showRunningCall()) return;
  const call = runningCallOf(groupId);
  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  if (!call || !group || group.removed) return tell("endedTitle", "endedDesc");
  const { identity } = useIdentity.getState();
  if (!identity || isDuress()) return tell("noConnTitle", "noConnJoin");
  const { callId, participants } = call;
  // The call may have been heard of before a removal, and another one comes while the user is asked.
  const mayHear = (id: string) => otherMembersOf(groupId).includes(id) && !isBlocked(id);
  const listed = participants.filter(mayHear);
  const initiator = group.members.find((id) => id === call.initiator);
  // One member can list everybody to keep others out.
  const others = listed.length > MAX_OTHERS ? confirmedIn(call, listed) : listed;
  if (others.length > MAX_OTHERS) return tell("fullTitle", "fullDesc");

  const { name: groupName } = group;
  const { startOutgoing, setStatus } = useGroupCall.getState();
  startOutgoing(callId, groupId, groupName, others, initiator);
  setStatus("connecting");
  if (!(await awaitRelayFor(callId, "noConnJoin"))) return;
  if (!(await openMicrophoneFor(callId))) return;
  if (mayBegin) beginIfAlone(callId, groupId, identity.orvelId);
  for (const memberId of others.filter(mayHear)) askForLink(callId, memberId);
  startHeartbeat({ callId, groupId, groupName, members: otherMembersOf(groupId) });
  useActiveCalls.getState().remove(groupId);
}

function beginIfAlone(callId: string, groupId: string, ownId: string): void {
  runAt(Date.now() + ANSWER_LIMIT_MS, () => {
    if (!isCurrentCall(callId) || useGroupCall.getState().status !== "connecting") return;
    if (!isUnanswered()) return;
    moveCall({ callId: randomUuid(), groupId, initiator: ownId });
    useGroupCall.getState().setStatus("in-call");
  });
}

/** From its notification, which may be old. False: this phone knows of no call there. */
export function joinRunningGroupCall(groupId: string): boolean {
  const isRunning = runningCallOf(groupId) !== null;
  if (isRunning) void joinGroupCall(groupId);
  return isRunning;
}

/** Of a call that rings. */
export async function acceptGroupCall(callId: string, callerId: string): Promise<void> {
  if (!isOnline() || !isCurrentCall(callId)) return;
  useGroupCall.getState().setStatus("connecting");
  if (!(await openMicrophoneFor(callId))) return;
  askForLink(callId, callerId);
}

/** The call doesn't wait long for members who have no keys here yet. They hear of it afterwards. */
async function lookUpStrangers(groupId: string): Promise<void> {
  const meeting = meetMembers(groupId, 0);
  const wait = withTimeLimit(LOOK_UP_LIMIT_MS, "the call begins without them", () => meeting);
  await wait.catch(() => void meeting.then(beat));
}

let latestOpening: symbol | null = null;

/**
 * False when the user has left the call meanwhile: the microphone is off then, or another one open for
 * whoever is back in the same call.
 */
async function openMicrophoneFor(callId: string): Promise<boolean> {
  const opening = Symbol();
  latestOpening = opening;
  const isWanted = () => latestOpening === opening && isCurrentCall(callId);
  notifiedCalls.set(callId, true);
  const lookingUp = lookUpStrangers(useGroupCall.getState().groupId ?? "");
  await setCallAudioMode(true);
  if (!isWanted()) return false;
  try {
    const stream = await openMedia("audio");
    if (!isWanted()) {
      closeStream(stream);
      return false;
    }
    useGroupCall.getState().setLocalStream(stream);
  } catch {
    if (!isWanted()) return false;
    releaseGroupCall();
    useGroupCall.getState().reset();
    tell("noMicTitle", "noMicDesc");
    return false;
  }
  startInCallAudio();
  const { groupName } = useGroupCall.getState();
  startCallService(groupName || "Corvane", translate("call.ongoingAudio"));
  await lookingUp;
  return isWanted();
}

const isUnanswered = (): boolean => allLinks().every(({ step }) => step === "asked");

const isConnecting = ({ status, localStream }: ReturnType<typeof useGroupCall.getState>): boolean =>
  status === "connecting" && localStream !== null;

let stopLimit = () => {};

/** Also where the user goes over to another call meanwhile. */
useGroupCall.subscribe((now, before) => {
  if (isConnecting(now) === isConnecting(before)) return;
  stopLimit();
  if (!isConnecting(now)) return;
  stopLimit = runAt(Date.now() + CONNECTING_LIMIT_MS, () => {
    if (isUnanswered()) failGroupCall("groupCall.endedTitle", "groupCall.endedDesc");
    else failGroupCall("call.failedTitle", "call.failedMedia");
  });
});
