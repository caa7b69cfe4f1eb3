import { useVideoPlayer, VideoView } from "expo-video";
import { type ComponentProps, useEffect } from "react";
import { type StyleProp, View, type ViewStyle } from "react-native";
import { useIsSeen } from "./shown";
import { useViewUri } from "./useViewUri";
import { useWhenUnplugged } from "./useWhenUnplugged";

/** Else it is 50 s of each film, in memory. */
const BUFFER = { preferredForwardBufferDuration: 2 };
const PLACE_EVERY_S = 0.5;

/** Where each film stands, in seconds: its player goes with it from the screen. */
const places = new Map<string, number>();

interface VideoPlayerProps {
  path: string;
  style?: StyleProp<ViewStyle>;
}

export function VideoPlayer({ path, style }: VideoPlayerProps) {
  const source = useViewUri(path);
  const isSeen = useIsSeen(); // headphones could start a player that waits behind the lock
  return source && isSeen ? (
    <LoadedPlayer key={source} path={path} source={source} style={style} />
  ) : (
    <View style={style} />
  );
}

/** That would be a window of its own, which no PIN locks and anything can capture. */
const NO_FULL_SCREEN = { enable: false };

type Player = NonNullable<ComponentProps<typeof VideoView>["player"]>; // the package types the two platforms apart

function LoadedPlayer({ path, source, style }: VideoPlayerProps & { source: string }) {
  const player = useVideoPlayer(source, (created) => {
    created.bufferOptions = BUFFER;
  }) as Player;
  useWhenUnplugged(() => player?.pause());
  useEffect(() => {
    player.currentTime = places.get(path) ?? 0;
    const keepPlace = player.addListener("timeUpdate", ({ currentTime }) => {
      places.set(path, currentTime);
    });
    player.timeUpdateEventInterval = PLACE_EVERY_S; // it tells the first one at once
    return () => keepPlace.remove();
  }, [player, path]);
  return (
    <VideoView
      player={player}
      nativeControls
      fullscreenOptions={NO_FULL_SCREEN}
      contentFit="contain"
      style={style}
    />
  );
}

interface LoopingVideoProps extends VideoPlayerProps {
  isPaused: boolean;
}

/** Plays at once, again and again, and can't be controlled. */
export function LoopingVideo({ path, isPaused, style }: LoopingVideoProps) {
  const source = useViewUri(path);
  const isSeen = useIsSeen();
  return source && isSeen ? (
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
  useWhenUnplugged(() => {
    player.muted = true; // there is no button to go on
  });
  return <VideoView player={player} nativeControls={false} contentFit="contain" style={style} />;
}
