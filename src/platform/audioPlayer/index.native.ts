/*
 * Plays one file through expo-audio, from taking the audio mode to giving it back. `play` hands
 * out its controls only after the first loaded status; an error before that releases the player
 * and rejects. The package counts in seconds, the callers in milliseconds.
 */
import { createAudioPlayer } from "expo-audio";
import { takeAudioMode } from "../callAudio/audioMode";
import type { AudioPlayer } from "./types";

const REPORT_MS = 100;

export const audioPlayer: AudioPlayer = {
  async play(uri, { rate, onPosition, onEnd }) {
    const giveBack = await takeAudioMode({
      playsInSilentMode: true,
      allowsRecording: false,
      interruptionMode: "doNotMix",
      shouldPlayInBackground: false,
      shouldRouteThroughEarpiece: false,
    });
    const player = createAudioPlayer(uri, { updateInterval: REPORT_MS });
    const release = () => {
      // Comes first, so that no status set off by the steps below reaches the caller.
      player.removeAllListeners("playbackStatusUpdate");
      player.pause(); // gives other apps their sound back
      player.remove(); // the package forgets it, but lets it play on
      player.release();
      giveBack();
    };
    let isLoaded = false;
    const loaded = new Promise<void>((resolve, reject) => {
      player.addListener("playbackStatusUpdate", (status) => {
        // An error before loading rejects `loaded`. A later one ends the playback like a finished
        // file, as the promise is settled by then.
        if (status.error && !isLoaded) reject(new Error(status.error));
        else if (status.error || status.didJustFinish) onEnd();
        else if (status.isLoaded) {
          isLoaded = true;
          resolve();
          onPosition(status.currentTime * 1000);
        }
      });
    });
    player.shouldCorrectPitch = true;
    player.setPlaybackRate(rate);
    player.play();
    try {
      await loaded;
    } catch (error) {
      release();
      throw error;
    }
    return {
      seek: (positionMs) => void player.seekTo(positionMs / 1000).catch(() => {}),
      setRate: (next) => player.setPlaybackRate(next),
      release,
    };
  },
};
