import { useMemo } from "react";
import { StyleSheet, View } from "react-native";
import { Gesture, GestureDetector } from "react-native-gesture-handler";
import Animated, {
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
} from "react-native-reanimated";
import type { ThemePalette } from "@/theme";
import { type CropLayout, type CropTransform, settle, UNTOUCHED } from "./avatarCrop";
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
  const atStart = useSharedValue(UNTOUCHED);

  const gesture = useMemo(() => {
    const begin = () => {
      "worklet";
      atStart.value = transform.value;
    };
    const end = () => {
      "worklet";
      transform.value = settle(layout, transform.value);
    };
    const pan = Gesture.Pan()
      .onStart(begin)
      .onUpdate(({ translationX, translationY }) => {
        "worklet";
        const { x, y } = atStart.value;
        transform.value = { ...transform.value, x: x + translationX, y: y + translationY };
      })
      .onEnd(end);
    const pinch = Gesture.Pinch()
      .onStart(begin)
      .onUpdate(({ scale }) => {
        "worklet";
        transform.value = { ...transform.value, zoom: atStart.value.zoom * scale };
      })
      .onEnd(end);
    return Gesture.Simultaneous(pan, pinch);
  }, [layout, transform, atStart]);

  const moved = useAnimatedStyle(() => {
    const { x, y, zoom } = transform.value;
    return { transform: [{ translateX: x }, { translateY: y }, { scale: zoom }] };
  }, [transform]);

  const { view, scale } = layout;
  const width = layout.width * scale;
  const height = layout.height * scale;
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
