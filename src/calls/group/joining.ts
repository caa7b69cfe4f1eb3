import type { Identity } from "@/crypto/identity";
import { randomUuid } from "@/crypto/uuid";
import { showAlert, translate } from "@/runtime/services";
import { isConnected } from "@/socket/relaySocket";
import { useActiveCalls } from "@/store/activeCalls";
import { isGroupCallRunning, useGroupCall } from "@/store/groupCall";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { isDuress } from "@/store/shownData";
import type { Group } from "@/types/group";
import { withTimeLimit } from "@/utils/timeLimit";
import { runAt } from "@/utils/timers";
import { closeStream, openMedia } from "@/webrtc/callPeer";
import { setCallAudioMode, startInCallAudio } from "../audio";
import { startCallService } from "../callService";
import { showRunningCall } from "../running";
import { failGroupCall, releaseGroupCall } from "./ending";
import { beat, startHeartbeat } from "./heartbeat";
import { confirmedIn, notifiedCalls } from "./knownCalls";
import { allLinks } from "./links";
import { meetMembers } from "./members";
import { askForLink } from "./mesh";

/** Everybody has a connection with everybody: more would be too much for a phone. */
export const MAX_OTHERS = 7;
const CONNECTING_LIMIT_MS = 30_000;
const LOOK_UP_LIMIT_MS = 3_000;

const tell = (title: string, text: string): void =>
  showAlert(translate(`groupCall.${title}`), translate(`groupCall.${text}`));

const isOnline = (): boolean => isConnected() && !isDuress();

const isCurrentCall = (callId: string): boolean =>
  useGroupCall.getState().callId === callId && isGroupCallRunning();

/** Rings nobody: the others hear of the call, and join when they like. */
export async function startGroupCall(identity: Identity, group: Group): Promise<void> {
  if (showRunningCall()) return;
  if (!isOnline()) return tell("noConnTitle", "noConnStart");
  const { id: groupId, name: groupName, members } = group;
  const callId = randomUuid();
  const { startOutgoing, setStatus } = useGroupCall.getState();
  startOutgoing(callId, groupId, groupName, [], identity.orvelId);
  setStatus("in-call");
  if (await openMicrophoneFor(callId)) startHeartbeat({ callId, groupId, groupName, members });
}

/** The one that runs in the group. */
export async function joinGroupCall(groupId: string): Promise<void> {
  if (showRunningCall()) return;
  const call = useActiveCalls.getState().getFresh(groupId, Date.now());
  if (!call) return tell("endedTitle", "endedDesc");
  const { identity } = useIdentity.getState();
  if (!identity || !isOnline()) return tell("noConnTitle", "noConnJoin");
  const { callId, participants, initiator } = call;
  const listed = participants.filter((id) => id !== identity.orvelId);
  // One member can list everybody to keep others out.
  const others = listed.length > MAX_OTHERS ? confirmedIn(call, listed) : listed;
  if (others.length > MAX_OTHERS) return tell("fullTitle", "fullDesc");

  const group = useGroups.getState().groups.find(({ id }) => id === groupId);
  const groupName = group?.name ?? groupId;
  const { startOutgoing, setStatus } = useGroupCall.getState();
  startOutgoing(callId, groupId, groupName, others, initiator);
  setStatus("connecting");
  if (!(await openMicrophoneFor(callId))) return;
  limitConnecting(callId);
  for (const memberId of others) askForLink(callId, memberId);
  const members = group?.members ?? [...participants, identity.orvelId];
  startHeartbeat({ callId, groupId, groupName, members });
  useActiveCalls.getState().remove(groupId);
}

/** From its notification, which may be old. */
export function joinRunningGroupCall(groupId: string): void {
  if (useActiveCalls.getState().getFresh(groupId, Date.now())) void joinGroupCall(groupId);
}

/** Of a call that rings. */
export async function acceptGroupCall(callId: string, callerId: string): Promise<void> {
  if (!isOnline() || !isCurrentCall(callId)) return;
  useGroupCall.getState().setStatus("connecting");
  if (!(await openMicrophoneFor(callId))) return;
  limitConnecting(callId);
  askForLink(callId, callerId);
}

/** The call doesn't wait long for members who have no keys here yet. They hear of it afterwards. */
async function lookUpStrangers(groupId: string): Promise<void> {
  const meeting = meetMembers(groupId, 0);
  const wait = withTimeLimit(LOOK_UP_LIMIT_MS, "the call begins without them", () => meeting);
  await wait.catch(() => void meeting.then(beat));
}

/** False when the call has ended meanwhile: the microphone is off then. */
async function openMicrophoneFor(callId: string): Promise<boolean> {
  notifiedCalls.set(callId, true);
  const lookingUp = lookUpStrangers(useGroupCall.getState().groupId ?? "");
  await setCallAudioMode(true);
  if (!isCurrentCall(callId)) return false;
  try {
    const stream = await openMedia("audio");
    if (!isCurrentCall(callId)) {
      closeStream(stream);
      return false;
    }
    useGroupCall.getState().setLocalStream(stream);
  } catch {
    if (!isCurrentCall(callId)) return false;
    releaseGroupCall();
    useGroupCall.getState().reset();
    tell("noMicTitle", "noMicDesc");
    return false;
  }
  startInCallAudio();
  const { groupName } = useGroupCall.getState();
  startCallService(groupName || "Corvane", translate("call.ongoingAudio"));
  await lookingUp;
  return isCurrentCall(callId);
}

function limitConnecting(callId: string): void {
  runAt(Date.now() + CONNECTING_LIMIT_MS, () => {
    if (!isCurrentCall(callId) || useGroupCall.getState().status !== "connecting") return;
    if (allLinks().every(({ step }) => step === "asked")) {
      failGroupCall("groupCall.endedTitle", "groupCall.endedDesc");
    } else failGroupCall("call.failedTitle", "call.failedMedia");
  });
}
