import { createAudioPlayer } from "expo-audio";
import { setAudioMode } from "../callAudio/audioMode";
import type { Sounds } from "./types";

export const sounds: Sounds = {
  setMode: () =>
    setAudioMode({
      playsInSilentMode: false,
      shouldPlayInBackground: false,
      allowsRecording: false,
      shouldRouteThroughEarpiece: false,
      interruptionMode: "mixWithOthers",
    }),

  async load(file) {
    const player = createAudioPlayer(file);
    return {
      async start(loops) {
        player.loop = loops;
        player.play();
        await player.seekTo(0);
      },
      async stop() {
        player.pause();
        player.loop = false;
        await player.seekTo(0);
      },
    };
  },
};
