import { useEffect } from "react";
import { useUnheardCall } from "@/calls/oneToOne";
import { SoundFX } from "@/sound/soundFX";
import { useCall } from "@/store/call";

/** What the user hears of the call's course while its screen is open. */
export function useCallSounds(): void {
  const status = useCall((s) => s.status);
  const isOwn = useCall((s) => s.direction === "out");
  useEffect(() => {
    if (status === "connecting") void SoundFX.stopAll();
    if (status === "in-call" && isOwn) void SoundFX.callConnected();
    if (status === "ended") void SoundFX.callEnded();
  }, [status, isOwn]);
  const isUnheard = useUnheardCall(({ callId }) => callId !== null);
  const ringsThere = status === "outgoing-ringing" && !isUnheard;
  useEffect(() => {
    if (ringsThere) void SoundFX.callRingback();
  }, [ringsThere]);
  // As the microphone opens, the phone gives the call the sound, and silences what was playing.
  const isOpen = useCall((s) => s.activePeer !== null);
  useEffect(() => {
    if (!isOpen || useCall.getState().status !== "outgoing-ringing") return;
    void SoundFX.stopAll();
    void SoundFX.callRingback();
  }, [isOpen]);
  useEffect(() => () => void SoundFX.stopAll(), []);
}
