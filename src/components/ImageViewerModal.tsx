/*
 * Shows media as pages of a horizontal list, with a counter and a close button above them. `Pages`
 * is mounted only while there are images, so each opening starts with fresh state. The scroll
 * offset decides which page is `current`, and the pages learn it as `isShown`. A zoomed picture or
 * a second finger switches the list's own scrolling off; `ZoomablePicture` can still ask for the
 * next page through `onTurn`, which scrolls the list and so ends in `show` as well.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  ActivityIndicator,
  type FlatListInstance,
  type GestureResponderEvent,
  Pressable,
  StyleSheet,
  useWindowDimensions,
  View,
} from "react-native";
import { GestureHandlerRootView } from "react-native-gesture-handler";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { Icon } from "./Icon";
import { useCoversLists } from "./inSight";
import { FlatList } from "./lists";
import { Modal } from "./Modal";
import { useMedia } from "./useMedia";
import { VideoPlayer } from "./VideoPlayer";
import { ZoomablePicture } from "./ZoomablePicture";

interface ImageViewerModalProps {
  /** Media references; the viewer is open while there are any. */
  images: readonly string[] | null;
  /** Those of the images that are videos. */
  videos?: readonly string[];
  /**
   * `current` takes this on mount only; a new value while the viewer is open doesn't change it.
   */
  initialIndex?: number;
  onClose: () => void;
  t: ThemePalette;
}

/** Pictures over the whole screen, a page each. */
export function ImageViewerModal(props: ImageViewerModalProps) {
  const { images, initialIndex = 0, onClose } = props;
  // Null and an empty list both mean closed, so `Pages` can count on at least one image.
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
  // Told by the picture through `onZoom`. While it is true, a drag belongs to the picture and not
  // to the list.
  const [isLarge, setLarge] = useState(false);
  const [isPinched, setPinched] = useState(false);
  // Counts the fingers still down, so when one of two is lifted, one is left and the list may
  // scroll again.
  const countFingers = ({ nativeEvent }: GestureResponderEvent) =>
    setPinched(nativeEvent.touches.length > 1);
  const { t: translate } = useTranslation();
  const list = useRef<FlatListInstance>(null);
  // `Modal` doesn't count a transparent window as covering what is below. This one is transparent
  // but has a black background, so it reports that itself.
  useCoversLists();
  // Called all through a scroll with the nearest page: at a width of 400, an offset of 590 gives
  // page 1 and 610 gives page 2. On a change the zoom is forgotten, or the page left behind could
  // keep the list locked.
  const show = (index: number) => {
    if (index === current) return;
    setCurrent(index);
    setLarge(false);
  };
  // Doesn't set `current` itself: the scroll it starts does that. A step before the first or past
  // the last page is dropped, as `scrollToIndex` fails outside the list.
  const turn = (step: 1 | -1) => {
    const index = current + step;
    if (index >= 0 && index < images.length) list.current?.scrollToIndex({ index, animated: true });
  };
  // `getItemLayout` lets the list open at a page it hasn't measured: at a width of 400, index 3
  // begins at 1200. The key contains the place because a reference may occur twice, and
  // `extraData` makes the list draw its pages again when `current` changes.
  return (
    <>
      <FlatList
        ref={list}
        horizontal
        pagingEnabled
        scrollEnabled={images.length > 1 && !isLarge && !isPinched} // or it takes the fingers
        onTouchStart={countFingers}
        onTouchEnd={countFingers}
        onTouchCancel={countFingers}
        data={images}
        keyExtractor={(uri, place) => `${place}-${uri}`}
        initialScrollIndex={initialIndex}
        getItemLayout={(_, index) => ({ length: width, offset: width * index, index })}
        extraData={current}
        renderItem={({ item, index }) =>
          videos.includes(item) ? (
            <VideoPage uri={item} size={{ width, height }} t={t} isShown={index === current} />
          ) : (
            <ZoomablePicture
              uri={item}
              size={{ width, height }}
              t={t}
              isShown={index === current}
              onZoom={setLarge}
              onTurn={turn}
            />
          )
        }
        onScroll={({ nativeEvent }) => show(Math.round(nativeEvent.contentOffset.x / width))}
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
        aria-label={translate("viewer.close")}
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
  isShown: boolean;
}

function VideoPage({ uri, size, t, isShown }: PageProps) {
  // Only the page in sight asks for its video; its neighbours, which the list draws too, pass
  // null.
  const { path, state, retry } = useMedia(isShown ? uri : null, "mp4");
  if (path) return <VideoPlayer path={path} style={size} />;
  // A tap does something only after a failure, when it tries again. Without a path, each state but
  // loading shows the icon.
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

/**
 * The counter lets touches through to the picture below it.
 */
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
