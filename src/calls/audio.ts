import { callAudio } from "@/platform/callAudio";
import type { AudioRouting } from "@/platform/callAudio/types";
import { withPickingGuard } from "@/platform/pickers/picking";

/** Where the sound of a call goes, and what the phone may do meanwhile. Nothing here ever fails. */

let isInCall = false;
let isRouting = false;
let isSpeakerOn = false;
let hasAskedForBluetooth = false;
let stopping: Promise<void> = Promise.resolve();

export const isInCallSpeakerOn = (): boolean => isSpeakerOn;

/** To be called as a call begins: it says where it is heard first. */
export async function setCallAudioMode(isEarpiece: boolean): Promise<void> {
  isInCall = true;
  isSpeakerOn = !isEarpiece;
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
    routing.start();
    if (isSpeakerOn) routing.forceSpeaker(true);
  });

/** Once microphone and camera are open: Android shows one question at a time. */
export function startInCallAudio(media: "audio" | "video" = "audio"): void {
  const { routing } = callAudio;
  if (!routing || isRouting) return;
  if (!isInCall) isSpeakerOn = media === "video"; // else it was said as the call began
  isRouting = start(routing);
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
  if (!routing || !isRouting) return;
  isRouting = false;
  stopping = routing.stop().catch(() => {});
}

export function setInCallSpeaker(isOn: boolean): void {
  const { routing } = callAudio;
  isSpeakerOn = isOn;
  if (routing) ignoringFailure(() => routing.forceSpeaker(isOn));
  else void setCallAudioMode(!isOn);
}
