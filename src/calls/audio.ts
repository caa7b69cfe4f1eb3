import { callAudio } from "@/platform/callAudio";

/** Where the sound of a call goes, and what the phone may do meanwhile. Nothing here ever fails. */

let isRouting = false;

export async function setCallAudioMode(isEarpiece: boolean): Promise<void> {
  await callAudio.setCallMode(isEarpiece).catch(() => {});
}

export async function setIdleAudioMode(): Promise<void> {
  await callAudio.setIdleMode().catch(() => {});
}

const ignoringFailure = (work: () => void): boolean => {
  try {
    work();
    return true;
  } catch {
    return false;
  }
};

export function startInCallAudio(media: "audio" | "video" = "audio"): void {
  const { routing } = callAudio;
  if (!routing || isRouting) return;
  isRouting = ignoringFailure(() => {
    routing.start(media);
    routing.forceSpeaker(media === "video");
  });
}

export function stopInCallAudio(): void {
  const { routing } = callAudio;
  if (!routing || !isRouting) return;
  isRouting = false;
  ignoringFailure(() => routing.stop());
}

export const setInCallSpeaker = (on: boolean): void =>
  void ignoringFailure(() => callAudio.routing?.forceSpeaker(on));
