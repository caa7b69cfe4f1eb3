import { createAudioPlayer } from "expo-audio";
import { AppState } from "react-native";
import { restAudioMode } from "../callAudio/audioMode";
import type { Sounds } from "./types";

export const sounds: Sounds = {
  setMode: restAudioMode,

  async load(file) {
    let player = createAudioPlayer(file);
    return {
      async start(loops) {
        player.loop = loops;
        player.play();
        await player.seekTo(0);
      },
      async stop() {
        const isInterrupted = player.loop && !player.playing;
        player.pause();
        player.loop = false;
        if (isInterrupted || AppState.currentState !== "active") {
          // What the package has paused for a call, or as the user left, it would play afterwards.
          player.remove();
          player.release();
          player = createAudioPlayer(file);
        }
        await player.seekTo(0);
      },
    };
  },
};
