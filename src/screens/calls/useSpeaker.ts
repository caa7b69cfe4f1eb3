import { setInCallSpeaker, useInCallSpeaker } from "@/calls/audio";

/** Of the call that runs. A headset switches it off. */
export function useSpeaker() {
  const isOn = useInCallSpeaker((s) => s.isOn);
  return { isOn, toggle: () => setInCallSpeaker(!isOn) };
}
