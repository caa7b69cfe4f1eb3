import { useEffect, useRef, useState } from "react";
import { useWhenLeft } from "@/components/useWhenLeft";
import { useWhenUnplugged } from "@/components/useWhenUnplugged";
import { resolveMediaDetailed } from "@/crypto/media";
import { audioPlayer } from "@/platform/audioPlayer";
import type { PlayingAudio } from "@/platform/audioPlayer/types";
import { tellMissing } from "./tellMissing";

/** What is on the phone already plays sooner. */
const SLOW_MS = 300;

/** Ends the voice note that plays: there is never more than one. */
let stopPlaying: (() => void) | null = null;

/** Plays one voice note. The file is decrypted anew if its last copy is gone. */
export function useAudio(uri: string | null | undefined, onFinished?: () => void) {
  const player = useRef<PlayingAudio | null>(null);
  /** The latest start; one that ends after another, or after a stop, is too late. */
  const start = useRef<symbol | null>(null);
  const [isPlaying, setPlaying] = useState(false);
  const [isFetching, setFetching] = useState(false);
  const [posMs, setPosMs] = useState(0);

  const end = () => {
    start.current = null;
    player.current?.release();
    player.current = null;
  };
  const stop = () => {
    if (!start.current) return;
    end();
    stopPlaying = null;
    setPlaying(false);
    setFetching(false);
    setPosMs(0);
  };
  useWhenLeft(stop);
  useWhenUnplugged(stop);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the note goes
  useEffect(() => end, []);

  const play = async (rate = 1) => {
    if (!uri || start.current) return;
    stopPlaying?.();
    stopPlaying = stop;
    const own = Symbol();
    start.current = own;
    setPlaying(true);
    const slow = setTimeout(() => start.current === own && setFetching(true), SLOW_MS);
    const { path, state } = await resolveMediaDetailed(uri, "m4a");
    clearTimeout(slow);
    if (start.current !== own) return;
    setFetching(false);
    if (!path) tellMissing(uri, state === "expired");
    const onEnd = () => {
      stop();
      onFinished?.();
    };
    const playing = path
      ? await audioPlayer.play(path, { rate, onPosition: setPosMs, onEnd }).catch(() => null)
      : null;
    if (start.current !== own) return playing?.release();
    if (!playing) return stop();
    player.current = playing;
  };
  return {
    isPlaying,
    /** It comes from a relay first. */
    isFetching,
    posMs,
    play,
    stop,
    setRate: (rate: number) => player.current?.setRate(rate),
    seek: (positionMs: number) => {
      if (!player.current) return;
      player.current.seek(positionMs);
      setPosMs(positionMs);
    },
  };
}
