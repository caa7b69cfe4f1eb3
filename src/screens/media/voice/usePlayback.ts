import { useCallback, useEffect, useRef, useState } from "react";
import { audioPlayer } from "@/platform/audioPlayer";
import type { PlayingAudio } from "@/platform/audioPlayer/types";

/** Plays one file at a time. Ends with the screen. */
export function usePlayback() {
  const [positionMs, setPositionMs] = useState<number | null>(null);
  const playing = useRef<{ audio: PlayingAudio | null; run: number }>({ audio: null, run: 0 });

  const stop = useCallback(() => {
    playing.current.run += 1;
    playing.current.audio?.release();
    playing.current.audio = null;
    setPositionMs(null);
  }, []);

  /** Fails when it can't be played. */
  const play = useCallback(
    async (uri: string) => {
      stop();
      const { run } = playing.current;
      setPositionMs(0);
      try {
        const onPosition = (at: number) => playing.current.run === run && setPositionMs(at);
        const audio = await audioPlayer.play(uri, { rate: 1, onPosition, onEnd: stop });
        if (playing.current.run === run) playing.current.audio = audio;
        else audio.release();
      } catch (error) {
        if (playing.current.run === run) stop();
        throw error;
      }
    },
    [stop],
  );

  useEffect(() => stop, [stop]);
  return { isPlaying: positionMs !== null, positionMs: positionMs ?? 0, play, stop };
}
