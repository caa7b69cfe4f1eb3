/*
 * Plays a file with the browser's audio element, which counts in seconds where the callers use
 * milliseconds.
 */
import { files } from "../files";
import type { AudioPlayer } from "./types";

export const audioPlayer: AudioPlayer = {
  async play(uri, { rate, onPosition, onEnd }) {
    const audio = new Audio(await files.viewUri(uri));
    const release = () => {
      // The handlers go first, so that pausing reports nothing more.
      audio.ontimeupdate = null;
      audio.onended = null;
      audio.pause();
      audio.removeAttribute("src");
    };
    audio.playbackRate = rate;
    audio.ontimeupdate = () => onPosition(audio.currentTime * 1000);
    audio.onended = onEnd;
    try {
      await audio.play();
    } catch (error) {
      // Playback was refused or failed, so the element lets go of its source before the caller
      // learns of it.
      release();
      throw error;
    }
    return {
      release,
      seek(positionMs) {
        audio.currentTime = positionMs / 1000;
      },
      setRate(next) {
        audio.playbackRate = next;
      },
    };
  },
};
