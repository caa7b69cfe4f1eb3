/*
 * Shows a picture in a round window and lets one finger drag it and two fingers scale it. The
 * caller owns the transform: the gestures write to it on the UI thread and the animated style
 * reads it there, so moving needs no React render. While fingers are down the values are free, and
 * when the last gesture ends settle computes where the picture comes to rest.
 */
import { useMemo } from "react";
import { StyleSheet, View } from "react-native";
import { Gesture, GestureDetector } from "react-native-gesture-handler";
import Animated, {
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
} from "react-native-reanimated";
import type { ThemePalette } from "@/theme";
import { type CropLayout, type CropTransform, settle } from "./avatarCrop";
import { useViewUri } from "./useViewUri";

interface CropWindowProps {
  t: ThemePalette;
  imageUri: string | undefined;
  layout: CropLayout;
  transform: SharedValue<CropTransform>;
}

/** The round window with the picture under it, to be dragged and pinched. */
export function CropWindow({ t, imageUri, layout, transform }: CropWindowProps) {
  const viewUri = useViewUri(imageUri);
  // What each gesture began with; null while it doesn't run. With two fingers both do.
  const panStart = useSharedValue<CropTransform | null>(null);
  const pinchStart = useSharedValue<CropTransform | null>(null);

  // Kept between renders, so that a render in the middle of a drag doesn't hand the detector new
  // gestures.
  const gesture = useMemo(() => {
    const begin = (start: SharedValue<CropTransform | null>) => () => {
      "worklet";
      start.value = transform.value;
    };
    const end = (start: SharedValue<CropTransform | null>) => () => {
      "worklet";
      // Each gesture clears its own start before looking at both. If the drag ends during a pinch,
      // it returns here and the pinch settles the picture later; the other way round works alike.
      start.value = null;
      if (panStart.value || pinchStart.value) return; // the other finger still holds it
      transform.value = settle(layout, transform.value);
    };
    const pan = Gesture.Pan()
      .onStart(begin(panStart))
      .onUpdate(({ translationX, translationY }) => {
        "worklet";
        const { x, y } = panStart.value ?? transform.value;
        // The translation counts from the start of the gesture, so it is added to the starting
        // place: from x 10, updates of 5 and then 8 lead to 15 and 18. The zoom is carried over
        // from the current value, which a pinch may be changing.
        transform.value = { ...transform.value, x: x + translationX, y: y + translationY };
      })
      .onEnd(end(panStart));
    const pinch = Gesture.Pinch()
      .onStart(begin(pinchStart))
      .onUpdate(({ scale }) => {
        "worklet";
        const { zoom } = pinchStart.value ?? transform.value;
        // The scale also counts from the start: a zoom of 2 and a scale of 1.5 give 3.
        transform.value = { ...transform.value, zoom: zoom * scale };
      })
      .onEnd(end(pinchStart));
    return Gesture.Simultaneous(pan, pinch);
  }, [layout, transform, panStart, pinchStart]);

  const moved = useAnimatedStyle(() => {
    const { x, y, zoom } = transform.value;
    // The scale stands last, so the shift stays in pixels of the window and isn't multiplied by
    // the zoom.
    return { transform: [{ translateX: x }, { translateY: y }, { scale: zoom }] };
  }, [transform]);

  const { view, scale } = layout;
  const width = layout.width * scale;
  const height = layout.height * scale;
  // Centres the picture before any shift. With a view of 300, a 600 by 400 picture at scale 0.75
  // is 450 by 300, so left is -75 and top 0.
  const place = { width, height, left: (view - width) / 2, top: (view - height) / 2 };
  const round = { width: view, height: view, borderRadius: view / 2 };
  return (
    <GestureDetector gesture={gesture}>
      <View style={[styles.window, round]}>
        {viewUri ? (
          <Animated.Image source={{ uri: viewUri }} style={[styles.picture, place, moved]} />
        ) : null}
        <View style={[styles.ring, round, { borderColor: t.accent }]} />
      </View>
    </GestureDetector>
  );
}

const styles = StyleSheet.create({
  window: { overflow: "hidden", backgroundColor: "#000000" },
  picture: { position: "absolute" },
  ring: { position: "absolute", borderWidth: 2, pointerEvents: "none" },
});
