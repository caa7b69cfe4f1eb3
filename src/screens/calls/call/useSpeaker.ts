import { useState } from "react";
import { setInCallSpeaker } from "@/calls/audio";
import { useCall } from "@/store/call";

/** What the user has chosen for which call: its screen may have been away meanwhile. */
let chosen: { callId: string | null; isOn: boolean } | null = null;

/** A video call begins on the loudspeaker, every other one at the ear. */
function isSpeakerOn(): boolean {
  const { callId, media } = useCall.getState();
  return chosen?.callId === callId ? chosen.isOn : media === "video";
}

export function useSpeaker() {
  const [isOn, setOn] = useState(isSpeakerOn);
  const toggle = () => {
    chosen = { callId: useCall.getState().callId, isOn: !isOn };
    setOn(!isOn);
    setInCallSpeaker(!isOn);
  };
  return { isOn, toggle };
}
