import { isConnected, onLogin } from "@/socket/relaySocket";
import { useGroupCall } from "@/store/groupCall";
import { useIdentity } from "@/store/identity";
import { meetMembers, otherMembersOf } from "./members";
import { sendToMembers } from "./signals";

/** Everybody in a call announces it to the whole group, over and over. */

const HEARTBEAT_MS = 20_000;

interface AnnouncedCall {
  callId: string;
  groupId: string;
  groupName: string;
  /** Who hears of it. Whoever leaves the group doesn't any more. */
  members: readonly string[];
}

let announced: AnnouncedCall | null = null;
let timer: ReturnType<typeof setInterval> | undefined;

export function startHeartbeat(call: AnnouncedCall): void {
  stopHeartbeat();
  announced = call;
  beat();
  timer = setInterval(beat, HEARTBEAT_MS);
}

export function stopHeartbeat(): void {
  clearInterval(timer);
  announced = null;
}

/** Whoever was away is missed: the others connect anew once they hear of them. */
onLogin(beat);

export function beat(): void {
  const call = announced;
  const { identity } = useIdentity.getState();
  if (!call || !identity || !isConnected()) return; // what waits would hold up the next ones
  void meetMembers(call.groupId); // they hear the next one
  const others = useGroupCall.getState().participants.map(({ orvelId }) => orvelId);
  const present = otherMembersOf(call.groupId).filter((id) => call.members.includes(id));
  announce(call, [identity.orvelId, ...others], present);
}

/** With the own ID missing from the list, or with an empty one for a call that is over. */
export function announceLeaving(call: AnnouncedCall, remaining: readonly string[]): void {
  announce(call, remaining, call.members);
}

function announce(
  { callId, groupId, groupName }: AnnouncedCall,
  participants: readonly string[],
  recipients: readonly string[],
): void {
  const { initiator } = useGroupCall.getState();
  const payload = JSON.stringify({ groupName, participants, initiator });
  sendToMembers("group_call:channel", { callId, groupId, media: "audio" }, recipients, payload);
}
