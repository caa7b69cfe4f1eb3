import { useState } from "react";
import { isInCallSpeakerOn, setInCallSpeaker } from "@/calls/audio";

/** Of the call that runs, whose screen may have been away. */
export function useSpeaker() {
  const [isOn, setOn] = useState(isInCallSpeakerOn);
  const toggle = () => {
    setOn(!isOn);
    setInCallSpeaker(!isOn);
  };
  return { isOn, toggle };
}
