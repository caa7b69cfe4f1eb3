/*
 * Shows the progress of a PIN entry as a row of dots, which shakes sideways when its owner raises
 * `shakes`. The digits themselves never come in here, only their count.
 */
import { useEffect } from "react";
import { StyleSheet, View } from "react-native";
import Animated, {
  useAnimatedStyle,
  useSharedValue,
  withSequence,
  withTiming,
} from "react-native-reanimated";
import type { ThemePalette } from "@/theme";

const DOTS = [0, 1, 2, 3, 4, 5] as const;
/**
 * Offsets from the centre, run one after another at 60 ms each, 300 ms in all. The last must be 0,
 * or the row would stay displaced.
 */
const SHAKE = [12, -12, 10, -10, 0] as const;
const STEP = { duration: 60 };

interface PinDotsProps {
  t: ThemePalette;
  count: number;
  /** Shakes each time that it grows. */
  shakes?: number;
  isWrong?: boolean;
}

/** How many digits have been typed. Always six, however long the PIN is. */
export function PinDots({ t, count, shakes = 0, isWrong = false }: PinDotsProps) {
  const x = useSharedValue(0);
  // A counter and not a flag, so that two refusals in a row shake twice. The initial 0 keeps the
  // row still when it appears.
  useEffect(() => {
    if (shakes > 0) x.value = withSequence(...SHAKE.map((offset) => withTiming(offset, STEP)));
  }, [shakes, x]);
  const place = useAnimatedStyle(() => ({ transform: [{ translateX: x.value }] }), [x]);
  const ink = isWrong ? t.danger : t.accent;
  return (
    <Animated.View
      role="status"
      aria-label={`${count}/${DOTS.length}`}
      style={[styles.dots, place]}
    >
      {DOTS.map((dot) => (
        <View
          key={dot}
          style={[
            styles.dot,
            dot < count ? { backgroundColor: ink, borderColor: ink } : { borderColor: t.textFaint },
          ]}
        />
      ))}
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  dots: { flexDirection: "row", alignSelf: "center", gap: 16 },
  dot: { width: 14, height: 14, borderRadius: 7, borderWidth: 1.5 },
});
