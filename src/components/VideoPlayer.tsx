import { useVideoPlayer, VideoView } from "expo-video";
import { type ComponentProps, useEffect, useState } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";
import { resolveMediaDetailed } from "@/crypto/media";
import { keepOpen } from "./keepOpen";
import { useViewUri } from "./useViewUri";
import { useWhenLeft } from "./useWhenLeft";

export type VideoState = "loading" | "ready" | "expired" | "failed";

interface Found {
  uri: string;
  path: string | null;
  isExpired: boolean;
}

export function useVideo(uri: string | null | undefined) {
  const [found, setFound] = useState<Found | null>(null);
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt asks again
  useEffect(() => {
    if (!uri) return;
    let isWanted = true;
    const stop = keepOpen(async () => {
      const { path, state } = await resolveMediaDetailed(uri, "mp4");
      if (isWanted) setFound({ uri, path, isExpired: state === "expired" });
    });
    return () => {
      isWanted = false;
      stop();
    };
  }, [uri, attempt]);
  const current = found?.uri === uri ? found : null;
  const state: VideoState = !current
    ? "loading"
    : current.path
      ? "ready"
      : current.isExpired
        ? "expired"
        : "failed";
  const retry = () => {
    setFound(null);
    setAttempt((count) => count + 1);
  };
  return { path: current?.path ?? null, state, retry };
}

interface VideoPlayerProps {
  path: string;
  style?: StyleProp<ViewStyle>;
}

export function VideoPlayer({ path, style }: VideoPlayerProps) {
  const source = useViewUri(path);
  return source ? <LoadedPlayer source={source} style={style} /> : <View style={style} />;
}

type Player = NonNullable<ComponentProps<typeof VideoView>["player"]>; // the package types the two platforms apart

function LoadedPlayer({ source, style }: { source: string; style?: StyleProp<ViewStyle> }) {
  const player = useVideoPlayer(source) as Player;
  useWhenLeft(() => player?.pause());
  return <VideoView player={player} nativeControls contentFit="contain" style={style} />;
}

interface LoopingVideoProps extends VideoPlayerProps {
  isPaused: boolean;
}

/** Plays at once, again and again, and can't be controlled. */
export function LoopingVideo({ path, isPaused, style }: LoopingVideoProps) {
  const source = useViewUri(path);
  return source ? (
    <LoadedLoop source={source} isPaused={isPaused} style={style} />
  ) : (
    <View style={style} />
  );
}

interface LoadedLoopProps extends Omit<LoopingVideoProps, "path"> {
  source: string;
}

function LoadedLoop({ source, isPaused, style }: LoadedLoopProps) {
  const player = useVideoPlayer(source, (created) => {
    created.loop = true;
  }) as Player;
  useEffect(() => {
    if (isPaused) player.pause();
    else player.play();
  }, [player, isPaused]);
  return <VideoView player={player} nativeControls={false} contentFit="contain" style={style} />;
}
