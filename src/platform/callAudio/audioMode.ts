import { type AudioMode, setAudioModeAsync } from "expo-audio";

/** An Android app has one audio mode for everything that it plays and records. */

let isCallOn = false;

/** For all but calls: a call keeps its own mode to its end. */
export const setAudioMode = async (mode: AudioMode): Promise<void> => {
  if (!isCallOn) await setAudioModeAsync(mode);
};

export const beginCallMode = (mode: AudioMode): Promise<void> => {
  isCallOn = true;
  return setAudioModeAsync(mode);
};

export const endCallMode = (mode: AudioMode): Promise<void> => {
  isCallOn = false;
  return setAudioModeAsync(mode);
};
