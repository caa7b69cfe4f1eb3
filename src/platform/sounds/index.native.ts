import { type AudioPlayer, createAudioPlayer } from "expo-audio";
import { restAudioMode } from "../callAudio/audioMode";
import type { Sounds } from "./types";

/**
 * For Android each player is music until it is released, which the "play" button of headphones begins
 * again. And what is interrupted, by a call or as the user leaves, the package plays afterwards.
 */
function release(player: AudioPlayer): void {
  player.removeAllListeners("playbackStatusUpdate");
  player.pause();
  player.remove();
  player.release();
}

export const sounds: Sounds = {
  setMode: restAudioMode,

  async load(file) {
    let playing: AudioPlayer | null = null;
    const stop = () => {
      if (playing) release(playing);
      playing = null;
    };
    return {
      async start(loops) {
        stop();
        const player = createAudioPlayer(file);
        playing = player;
        player.addListener("playbackStatusUpdate", ({ didJustFinish, isLoaded, error }) => {
          if (playing !== player) return;
          const isSilenced = isLoaded && !loops && !player.playing; // by the phone, which tells of no end
          if (didJustFinish || isSilenced || error) stop();
        });
        player.loop = loops;
        player.play();
      },
      stop: async () => stop(),
    };
  },
};
