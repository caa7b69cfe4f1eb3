/*
 * Mutes the own microphone in a group call, and turns down one that rings.
 */
import { useGroupCall } from "@/store/groupCall";
import { sendToMember } from "./signals";

export function toggleGroupCallMute(): void {
  const { localStream, muted, setMuted } = useGroupCall.getState();
  if (!localStream) return;
  // muted still holds the old value: true enables the tracks, then the store turns false.
  for (const track of localStream.getAudioTracks()) track.enabled = muted;
  setMuted(!muted);
}

/** Of a call that rings. */
export function declineGroupCall(callId: string, callerId: string): void {
  sendToMember("group_call:decline", callId, callerId);
  useGroupCall.getState().reset();
}
