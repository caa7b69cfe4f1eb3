/*
 * Plays one audio file at a time and reports its position. `play` and `stop` raise a run number
 * kept in a ref, and whatever arrives from an older run is dropped, so a late answer can't bring
 * back a playback that has ended.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { themedAlert } from "@/components/themedAlert";
import { useWhenLeft } from "@/components/useWhenLeft";
import { useWhenUnplugged } from "@/components/useWhenUnplugged";
import { reasonOf } from "@/i18n/reasonOf";
import { audioPlayer } from "@/platform/audioPlayer";
import type { PlayingAudio } from "@/platform/audioPlayer/types";
import { translate } from "@/runtime/services";

/** Plays one file at a time. Ends with the screen, and tells the user of a failure. */
export function usePlayback() {
  // Null means that nothing plays. Zero already counts as playing, so `isPlaying` is true while
  // the audio is still loading.
  const [positionMs, setPositionMs] = useState<number | null>(null);
  const playing = useRef<{ audio: PlayingAudio | null; run: number }>({ audio: null, run: 0 });

  const stop = useCallback(() => {
    playing.current.run += 1;
    playing.current.audio?.release();
    playing.current.audio = null;
    setPositionMs(null);
  }, []);

  const play = useCallback(
    async (uri: string) => {
      stop();
      const { run } = playing.current;
      setPositionMs(0);
      try {
        const onPosition = (at: number) => playing.current.run === run && setPositionMs(at);
        const audio = await audioPlayer.play(uri, { rate: 1, onPosition, onEnd: stop });
        // If a second `play` came during the wait, the run went from 1 to 2, and the first audio
        // is released here because `stop` couldn't reach it yet.
        if (playing.current.run === run) playing.current.audio = audio;
        else audio.release();
      } catch (error) {
        if (playing.current.run !== run) return;
        stop();
        themedAlert(translate("common.error"), reasonOf(error));
      }
    },
    [stop],
  );

  useWhenLeft(stop);
  useWhenUnplugged(stop);
  useEffect(() => stop, [stop]);
  return { isPlaying: positionMs !== null, positionMs: positionMs ?? 0, play, stop };
}
