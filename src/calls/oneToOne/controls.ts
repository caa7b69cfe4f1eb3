/*
 * Mutes by disabling the audio tracks, which stay open, then tells the store and the system's call
 * screen.
 */
import { useCall } from "@/store/call";
import { setNativeMuted } from "../systemCallScreen";

export function toggleMute(): void {
  const { activePeer, muted, setMuted, callId } = useCall.getState();
  if (!activePeer) return;
  for (const track of activePeer.localStream.getAudioTracks()) track.enabled = muted;
  setMuted(!muted);
  if (callId) setNativeMuted(callId, !muted);
}
