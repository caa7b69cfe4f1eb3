/*
 * Lets a picture be enlarged by pinch or double tap and moved by one finger. Zoom and shift live
 * in shared values that the gestures change on the UI thread; React state holds only what
 * rendering needs, namely whether the picture is large and its own size. A gesture notes where it
 * started and works out each update from there, and its end tells the React side.
 */
import { useCallback, useEffect, useState } from "react";
import { StyleSheet, View } from "react-native";
import { Gesture, GestureDetector } from "react-native-gesture-handler";
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from "react-native-reanimated";
import { scheduleOnRN } from "react-native-worklets";
import type { ThemePalette } from "@/theme";
import { MediaImage } from "./MediaImage";
import { placeAround, roomFor, type Size, within } from "./zoom";

interface ZoomablePictureProps {
  uri: string;
  size: Size;
  t: ThemePalette;
  /** Another one has its normal size when it comes back. */
  isShown: boolean;
  onZoom: (isLarge: boolean) => void;
  /** A large one was moved on beyond its edge. */
  onTurn: (step: 1 | -1) => void;
}

const MAX_ZOOM = 4;
const TAP_ZOOM = 2;
/**
 * So far must a drag go past the edge before it turns to another picture.
 */
const TURN_PX = 60;

/** Two fingers, or two taps, make it larger; then one finger moves it, up to its edges. */
export function ZoomablePicture(props: ZoomablePictureProps) {
  const { uri, size, t, isShown, onZoom, onTurn } = props;
  // Until the image reports its own size, the limits are reckoned as if it filled the whole view.
  const [picture, setPicture] = useState<Size>(size);
  const keepSize = useCallback((width: number, height: number) => {
    setPicture({ width, height });
  }, []);
  const [isLarge, setLarge] = useState(false);
  const zoom = useSharedValue(1);
  const x = useSharedValue(0);
  const y = useSharedValue(0);
  const start = useSharedValue({ zoom: 1, x: 0, y: 0 });
  // How far the present drag would have gone past the sideways limit; its sign gives the
  // direction.
  const beyond = useSharedValue(0);

  // A picture that is no longer shown goes back to normal without an animation. `onZoom` isn't
  // called for this.
  useEffect(() => {
    if (isShown) return;
    for (const [value, normal] of [
      [zoom, 1],
      [x, 0],
      [y, 0],
    ] as const)
      value.value = normal;
    setLarge(false);
  }, [isShown, zoom, x, y]);
  // Runs on the React thread, so worklets must reach it through `scheduleOnRN`. The state it sets
  // switches dragging on and changes `touchAction`.
  const tell = (next: boolean) => {
    setLarge(next);
    onZoom(next);
  };

  const begin = () => {
    "worklet";
    start.value = { zoom: zoom.value, x: x.value, y: y.value };
  };
  const pinch = Gesture.Pinch()
    .onStart(begin)
    .onUpdate(({ scale, focalX, focalY }) => {
      "worklet";
      const { zoom: before } = start.value;
      zoom.value = Math.min(MAX_ZOOM, Math.max(1, before * scale));
      const room = roomFor(picture, size, zoom.value);
      // Taken from the limited zoom and not from `scale`: from 2, a scale of 3 asks for 6 but gets
      // 4, so the growth is 2. With 3 the shift would run ahead of the picture.
      const growth = zoom.value / before;
      x.value = within(placeAround(focalX - size.width / 2, start.value.x, growth), room.width);
      y.value = within(placeAround(focalY - size.height / 2, start.value.y, growth), room.height);
    })
    .onEnd(() => {
      "worklet";
      scheduleOnRN(tell, zoom.value > 1);
    });
  const pan = Gesture.Pan()
    .enabled(isLarge)
    .maxPointers(1)
    .onStart(begin)
    .onUpdate(({ translationX, translationY }) => {
      "worklet";
      const room = roomFor(picture, size, zoom.value);
      const wanted = start.value.x + translationX;
      x.value = within(wanted, room.width);
      y.value = within(start.value.y + translationY, room.height);
      // If x is held at 50 and the finger asks for 130, this is 80. That is more than 60, so
      // letting go calls `onTurn(-1)`: dragging to the right goes back, to the left goes on.
      beyond.value = wanted - x.value;
    })
    .onEnd(() => {
      "worklet";
      if (Math.abs(beyond.value) > TURN_PX) scheduleOnRN(onTurn, beyond.value > 0 ? -1 : 1);
      beyond.value = 0;
    });
  const doubleTap = Gesture.Tap()
    .numberOfTaps(2)
    .onEnd(({ x: tapX, y: tapY }) => {
      "worklet";
      // Any enlargement, also one by pinch, goes back to 1; only a picture of normal size grows.
      const next = zoom.value > 1 ? 1 : TAP_ZOOM;
      const room = roomFor(picture, size, next);
      const growth = next / zoom.value;
      zoom.value = withTiming(next);
      x.value = withTiming(within(placeAround(tapX - size.width / 2, x.value, growth), room.width));
      y.value = withTiming(
        within(placeAround(tapY - size.height / 2, y.value, growth), room.height),
      );
      // Uses `next`, because `zoom.value` is still on its way there.
      scheduleOnRN(tell, next > 1);
    });
  // The shift stands before the scale, so x and y are in units of the view and aren't multiplied
  // by the zoom.
  const look = useAnimatedStyle(
    () => ({
      transform: [{ translateX: x.value }, { translateY: y.value }, { scale: zoom.value }],
    }),
    [x, y, zoom],
  );
  return (
    <GestureDetector
      gesture={Gesture.Race(Gesture.Simultaneous(pinch, pan), doubleTap)}
      touchAction={isLarge ? "none" : "pan-x"}
    >
      <View style={[size, styles.page]}>
        <Animated.View style={[size, look]}>
          <MediaImage
            uri={uri}
            accent={t.accent}
            resizeMode="contain"
            isSharp
            onSize={keepSize}
            style={size}
          />
        </Animated.View>
      </View>
    </GestureDetector>
  );
}

const styles = StyleSheet.create({ page: { overflow: "hidden" } });
