import { type AudioMode, setAudioModeAsync } from "expo-audio";

/** An Android app has one audio mode for everything that it plays and records. */

const RESTING: AudioMode = {
  playsInSilentMode: false,
  shouldPlayInBackground: false,
  allowsRecording: false,
  shouldRouteThroughEarpiece: false,
  interruptionMode: "mixWithOthers",
};

let isCallOn = false;
let latestUse: symbol | null = null;

/** For all but calls: a call keeps its own mode to its end. */
const setAudioMode = async (mode: AudioMode): Promise<void> => {
  if (!isCallOn) await setAudioModeAsync(mode);
};

/** For what sounds by itself, such as a call that rings: never where the phone is set to silence. */
export const restAudioMode = (): Promise<void> => setAudioMode(RESTING);

/**
 * For what the user plays or records, also on a silent phone. Gives the function that ends it, which does
 * nothing once somebody else has taken over.
 */
export async function takeAudioMode(mode: AudioMode): Promise<() => void> {
  const use = Symbol();
  latestUse = use;
  await setAudioMode(mode);
  return () => {
    if (latestUse === use) void restAudioMode().catch(() => {});
  };
}

export const beginCallMode = (mode: AudioMode): Promise<void> => {
  isCallOn = true;
  return setAudioModeAsync(mode);
};

export const endCallMode = (mode: AudioMode): Promise<void> => {
  isCallOn = false;
  return setAudioModeAsync(mode);
};
