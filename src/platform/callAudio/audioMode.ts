import { type AudioMode, setAudioModeAsync } from "expo-audio";
import { audioManager } from "./manager";

/** An Android app has one audio mode for everything that it plays and records. */

const RESTING: AudioMode = {
  playsInSilentMode: false,
  shouldPlayInBackground: false,
  allowsRecording: false,
  shouldRouteThroughEarpiece: false,
  interruptionMode: "mixWithOthers",
};

interface Note {
  isRecorded: boolean;
}

let isCallOn = false;
/** What the user plays or records at present, or would in a moment. */
let note: Note | null = null;
let isCallAwaited = false;

/** What the phone was asked for. */
let isScreenKeptOn = false;
let isMusicPaused = false;

/**
 * The screen goes dark after half a minute, and with that Android ends what is played and recorded, and
 * opens no microphone. Only players silence other apps by themselves. A call that has begun has both in
 * its own hands.
 */
function syncScreenAndMusic(): void {
  const manager = audioManager();
  if (!manager || isCallOn) return;
  const isRecorded = note?.isRecorded ?? false;
  const needsScreen = note !== null || isCallAwaited;
  if (isScreenKeptOn !== needsScreen) manager.setKeepScreenOn(needsScreen);
  if (isMusicPaused !== isRecorded) {
    const asking = isRecorded ? manager.requestAudioFocus() : manager.abandonAudioFocus();
    asking.catch(() => {});
  }
  isScreenKeptOn = needsScreen;
  isMusicPaused = isRecorded;
}

/** For all but calls: a call keeps its own mode to its end. */
const setAudioMode = async (mode: AudioMode): Promise<void> => {
  if (!isCallOn) await setAudioModeAsync(mode);
};

/**
 * For what sounds by itself, such as a call that rings: never where the phone is set to silence. A voice
 * note goes on in its own mode, and sets this one at its end.
 */
export const restAudioMode = async (): Promise<void> => {
  if (!note) await setAudioMode(RESTING);
};

/**
 * For what the user plays or records, also on a silent phone. Gives the function that ends it, which does
 * nothing once somebody else has taken over.
 */
export async function takeAudioMode(mode: AudioMode): Promise<() => void> {
  const own: Note = { isRecorded: mode.allowsRecording === true };
  const giveBack = () => {
    if (note !== own) return;
    note = null;
    syncScreenAndMusic();
    void restAudioMode().catch(() => {});
  };
  note = own;
  syncScreenAndMusic();
  try {
    await setAudioMode(mode);
  } catch (error) {
    giveBack();
    throw error;
  }
  return giveBack;
}

export function awaitCall(isAwaited: boolean): void {
  isCallAwaited = isAwaited;
  syncScreenAndMusic();
}

export const beginCallMode = (mode: AudioMode): Promise<void> => {
  isCallOn = true;
  return setAudioModeAsync(mode);
};

export const endCallMode = (mode: AudioMode): Promise<void> => {
  isCallOn = false;
  syncScreenAndMusic();
  return setAudioModeAsync(mode);
};
