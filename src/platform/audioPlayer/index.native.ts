import { createAudioPlayer } from "expo-audio";
import { setAudioMode } from "../callAudio/audioMode";
import type { AudioPlayer } from "./types";

const REPORT_MS = 100;

export const audioPlayer: AudioPlayer = {
  async play(uri, { rate, onPosition, onEnd }) {
    await setAudioMode({
      playsInSilentMode: true,
      allowsRecording: false,
      interruptionMode: "doNotMix",
      shouldPlayInBackground: false,
      shouldRouteThroughEarpiece: false,
    });
    const player = createAudioPlayer(uri, { updateInterval: REPORT_MS });
    player.shouldCorrectPitch = true;
    player.setPlaybackRate(rate);
    const reports = player.addListener("playbackStatusUpdate", (status) => {
      if (status.didJustFinish) onEnd();
      else if (status.isLoaded) onPosition(status.currentTime * 1000);
    });
    player.play();
    return {
      seek: (positionMs) => void player.seekTo(positionMs / 1000).catch(() => {}),
      setRate: (next) => player.setPlaybackRate(next),
      release() {
        reports.remove();
        player.remove();
      },
    };
  },
};
