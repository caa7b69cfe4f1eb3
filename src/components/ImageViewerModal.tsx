import { useState } from "react";
import {
  ActivityIndicator,
  FlatList,
  Modal,
  Pressable,
  StyleSheet,
  useWindowDimensions,
  View,
} from "react-native";
import { Gesture, GestureDetector, GestureHandlerRootView } from "react-native-gesture-handler";
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from "react-native-reanimated";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { Icon } from "./Icon";
import { MediaImage } from "./MediaImage";
import { useVideo, VideoPlayer } from "./VideoPlayer";

interface ImageViewerModalProps {
  /** Media references; the viewer is open while there are any. */
  images: readonly string[] | null;
  /** Those of the images that are videos. */
  videos?: readonly string[];
  initialIndex?: number;
  onClose: () => void;
  t: ThemePalette;
}

const MAX_ZOOM = 4;

/** Pictures over the whole screen, a page each. */
export function ImageViewerModal(props: ImageViewerModalProps) {
  const { images, initialIndex = 0, onClose } = props;
  const isOpen = images !== null && images.length > 0;
  return (
    <Modal
      visible={isOpen}
      transparent
      animationType="fade"
      statusBarTranslucent
      onRequestClose={onClose}
    >
      {isOpen ? (
        <GestureHandlerRootView style={styles.all}>
          <Pages {...props} images={images} initialIndex={initialIndex} />
        </GestureHandlerRootView>
      ) : null}
    </Modal>
  );
}

interface PagesProps extends ImageViewerModalProps {
  images: readonly string[];
  initialIndex: number;
}

function Pages({ images, videos = [], initialIndex, onClose, t }: PagesProps) {
  const { width, height } = useWindowDimensions();
  const { top } = useSafeAreaInsets();
  const [current, setCurrent] = useState(initialIndex);
  return (
    <>
      <FlatList
        horizontal
        pagingEnabled
        data={images}
        keyExtractor={(uri, place) => `${place}-${uri}`}
        initialScrollIndex={initialIndex}
        getItemLayout={(_, index) => ({ length: width, offset: width * index, index })}
        renderItem={({ item }) =>
          videos.includes(item) ? (
            <VideoPage uri={item} size={{ width, height }} t={t} />
          ) : (
            <Page uri={item} size={{ width, height }} t={t} />
          )
        }
        onScroll={({ nativeEvent }) => setCurrent(Math.round(nativeEvent.contentOffset.x / width))}
        scrollEventThrottle={50}
        maxToRenderPerBatch={3}
        windowSize={3}
        showsHorizontalScrollIndicator={false}
      />
      {images.length > 1 ? (
        <View style={[styles.counter, { top: top + 14 }]}>
          <AppText t={t} kind="mono" color="#ffffff">
            {`${current + 1} / ${images.length}`}
          </AppText>
        </View>
      ) : null}
      <Pressable
        role="button"
        aria-label="Close image viewer"
        onPress={onClose}
        style={[styles.close, { top: top + 8 }]}
      >
        <Icon name="X" size={22} color="#ffffff" />
      </Pressable>
    </>
  );
}

interface PageProps {
  uri: string;
  size: { width: number; height: number };
  t: ThemePalette;
}

/** Two fingers, or two taps, make it larger. */
function Page({ uri, size, t }: PageProps) {
  const zoom = useSharedValue(1);
  const zoomBefore = useSharedValue(1);
  const pinch = Gesture.Pinch()
    .onStart(() => {
      "worklet";
      zoomBefore.value = zoom.value;
    })
    .onUpdate(({ scale }) => {
      "worklet";
      zoom.value = Math.min(MAX_ZOOM, Math.max(1, zoomBefore.value * scale));
    });
  const doubleTap = Gesture.Tap()
    .numberOfTaps(2)
    .onEnd(() => {
      "worklet";
      zoom.value = withTiming(zoom.value > 1 ? 1 : 2);
    });
  const look = useAnimatedStyle(() => ({ transform: [{ scale: zoom.value }] }), [zoom]);
  return (
    <GestureDetector gesture={Gesture.Race(pinch, doubleTap)} touchAction="pan-x">
      <Animated.View style={[size, look]}>
        <MediaImage uri={uri} accent={t.accent} resizeMode="contain" style={size} />
      </Animated.View>
    </GestureDetector>
  );
}

function VideoPage({ uri, size, t }: PageProps) {
  const { path, state, retry } = useVideo(uri);
  if (path) return <VideoPlayer path={path} style={size} />;
  return (
    <Pressable disabled={state !== "failed"} onPress={retry} style={[size, styles.waiting]}>
      {state === "loading" ? (
        <ActivityIndicator color={t.accent} />
      ) : (
        <Icon name="Video" size={40} color="#ffffff" />
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  waiting: { alignItems: "center", justifyContent: "center" },
  all: { flex: 1, backgroundColor: "#000000" },
  counter: {
    position: "absolute",
    alignSelf: "center",
    paddingHorizontal: 12,
    paddingVertical: 5,
    borderRadius: 14,
    backgroundColor: "rgba(0,0,0,0.6)",
    pointerEvents: "none",
  },
  close: {
    position: "absolute",
    right: 12,
    width: 48,
    height: 48,
    borderRadius: 24,
    alignItems: "center",
    justifyContent: "center",
    backgroundColor: "rgba(0,0,0,0.6)",
  },
});
