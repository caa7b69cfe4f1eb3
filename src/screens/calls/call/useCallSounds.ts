import { useEffect } from "react";
import { SoundFX } from "@/sound/soundFX";
import { useCall } from "@/store/call";

/** What the user hears of the call's course while its screen is open. */
export function useCallSounds(): void {
  const status = useCall((s) => s.status);
  const isOwn = useCall((s) => s.direction === "out");
  useEffect(() => {
    if (status === "outgoing-ringing") void SoundFX.callRingback();
    if (status === "connecting") void SoundFX.stopAll();
    if (status === "in-call" && isOwn) void SoundFX.callConnected();
    if (status === "ended") void SoundFX.callEnded();
  }, [status, isOwn]);
  useEffect(() => () => void SoundFX.stopAll(), []);
}
