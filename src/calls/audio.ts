import { create } from "zustand";
import { callAudio } from "@/platform/callAudio";
import type { AudioRouting } from "@/platform/callAudio/types";
import { withPickingGuard } from "@/platform/pickers/picking";

/** Where the sound of a call goes, and what the phone may do meanwhile. Nothing here ever fails. */

let isInCall = false;
let isRouting = false;
let isVideo = false;
let hasAskedForBluetooth = false;
let stopping: Promise<void> = Promise.resolve();

export const useInCallSpeaker = create(() => ({ isOn: false }));
const isSpeakerOn = (): boolean => useInCallSpeaker.getState().isOn;
const noteSpeaker = (isOn: boolean): void => useInCallSpeaker.setState({ isOn });

/** Whoever switches the loudspeaker on loses the headset for a moment, and doesn't mean to return to it. */
const HEADSET_GONE_MS = 5_000;

interface Headset {
  /** Where the sound returns to. */
  wasSpeakerOn: boolean;
}

let headset: Headset | null = null;
let last: { headset: Headset; leftAt: number } | null = null;
let stopFollowing = () => {};

/** One takes the sound, also from the loudspeaker, and gives it back. */
function followHeadset(isThere: boolean): void {
  if (isThere === (headset !== null)) return;
  const isOn = isSpeakerOn();
  if (headset) {
    const { wasSpeakerOn } = headset;
    last = { headset, leftAt: performance.now() };
    headset = null;
    if (wasSpeakerOn && !isOn) setInCallSpeaker(true);
  } else if (last && performance.now() - last.leftAt < HEADSET_GONE_MS) {
    headset = last.headset;
  } else {
    headset = { wasSpeakerOn: isOn };
    if (isOn) setInCallSpeaker(false);
  }
}

/** To be called as a call begins: it says where it is heard first. */
export async function setCallAudioMode(isEarpiece: boolean): Promise<void> {
  isInCall = true;
  noteSpeaker(!isEarpiece);
  await callAudio.setCallMode(isEarpiece).catch(() => {});
}

/** After `stopInCallAudio`, which brings back the mode that it found: that of the call. */
export async function setIdleAudioMode(): Promise<void> {
  isInCall = false;
  await stopping;
  if (!isInCall) await callAudio.setIdleMode().catch(() => {});
}

const ignoringFailure = (work: () => void): boolean => {
  try {
    work();
    return true;
  } catch {
    return false;
  }
};

const start = (routing: AudioRouting): boolean =>
  ignoringFailure(() => {
    routing.start(isVideo);
    if (isSpeakerOn()) routing.forceSpeaker(true);
  });

/** Once microphone and camera are open: Android shows one question at a time. */
export function startInCallAudio(media: "audio" | "video" = "audio"): void {
  const { routing } = callAudio;
  if (!routing || isRouting) return;
  isVideo = media === "video";
  if (!isInCall) noteSpeaker(isVideo); // else it was said as the call began
  headset = null;
  last = null;
  stopFollowing = routing.onHeadset(followHeadset);
  isRouting = start(routing);
  if (!isRouting) stopFollowing();
  void allowBluetooth(routing).catch(() => {});
}

/** The call goes on meanwhile. The answer counts from the next start. */
async function allowBluetooth(routing: AudioRouting): Promise<void> {
  if (hasAskedForBluetooth || (await routing.canUseBluetooth())) return;
  const isAllowed = await withPickingGuard(routing.askForBluetooth); // fails without a window
  hasAskedForBluetooth = true;
  if (!isAllowed || !isRouting) return;
  void routing.stop().catch(() => {});
  isRouting = start(routing);
}

export function stopInCallAudio(): void {
  const { routing } = callAudio;
  callAudio.setAwaited(false);
  if (!routing || !isRouting) return;
  isRouting = false;
  stopFollowing();
  stopping = routing.stop().catch(() => {});
}

export function setInCallSpeaker(isOn: boolean): void {
  const { routing } = callAudio;
  noteSpeaker(isOn);
  if (routing) ignoringFailure(() => routing.forceSpeaker(isOn));
  else void setCallAudioMode(!isOn);
}
