/*
 * Shows a running call as a bar at the top of its parent. It holds no state of the call: what it
 * shows comes in through props, and each press goes back out through them. `useMotion` supplies
 * two animated styles, one that slides the bar in when it is mounted and one that blinks the dot.
 * There is no way out to match: the bar is simply gone once its parent stops rendering it.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import Animated, {
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withSpring,
  withTiming,
} from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { useReduceMotion, useTheme } from "@/theme";

interface FloatingBarProps {
  title: string;
  /** The running time, and what kind of call it is. */
  info: string;
  color: string;
  label: string;
  endLabel: string;
  /**
   * The owner has to change it in answer to `onMute`; the bar doesn't switch by itself.
   */
  isMuted: boolean;
  onExpand: () => void;
  onMute: () => void;
  onEnd: () => void;
}

/**
 * The bar reaches from 6 to 64, so `BAR_ROOM` comes to 70 with the gap below. Changing either
 * number moves the screens that use it as well.
 */
const HEIGHT = 58;
const TOP = 6;
/** What the screens below leave free for it. */
export const BAR_ROOM = TOP + HEIGHT + 6;

/**
 * Puts the lower edge at 6 + 58 - 80 = -16, just above the parent. A higher bar needs a lower
 * value.
 */
const HIDDEN_Y = -80;
/**
 * One way only: there and back takes 1.5 seconds.
 */
const BLINK = { duration: 750 };

/** A call that goes on while its screen is away. */
export function FloatingBar(props: FloatingBarProps) {
  const { title, info, color, label, endLabel, isMuted, onExpand, onMute, onEnd } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { slide, blink } = useMotion();
  // The pressable that opens the call comes first, so that the two buttons lie above it and get
  // their own presses. Whatever else is drawn over it needs `pointerEvents: "none"`, or that spot
  // would no longer open the call.
  return (
    <Animated.View
      style={[
        styles.bar,
        { backgroundColor: t.surface, borderColor: t.borderStrong, borderRadius: t.radius },
        slide,
      ]}
    >
      <Pressable
        role="button"
        aria-label={label}
        onPress={onExpand}
        style={({ pressed }) => [styles.whole, pressed && { backgroundColor: t.surface2 }]}
      />
      <Animated.View style={[styles.dot, { backgroundColor: color }, blink]} />
      <View style={styles.texts}>
        <AppText t={t} kind="strong" numberOfLines={1} maxFontSizeMultiplier={1.4}>
          {title}
        </AppText>
        <AppText
          t={t}
          kind="mono"
          color={t.accent}
          numberOfLines={1}
          maxFontSizeMultiplier={1.4}
          adjustsFontSizeToFit
          style={styles.info}
        >
          {info}
        </AppText>
      </View>
      <Pressable
        role="button"
        aria-label={translate(isMuted ? "call.unmute" : "call.mute")}
        hitSlop={6}
        onPress={onMute}
        style={[
          styles.button,
          isMuted && { borderWidth: 1, borderColor: t.warn, backgroundColor: `${t.warn}26` },
        ]}
      >
        <Icon name={isMuted ? "MicOff" : "Mic"} size={18} color={isMuted ? t.warn : t.textDim} />
      </Pressable>
      <Pressable
        role="button"
        aria-label={endLabel}
        hitSlop={6}
        onPress={onEnd}
        style={[styles.button, { backgroundColor: t.danger }]}
      >
        <View style={styles.hangup}>
          <Icon name="Phone" size={17} color="#ffffff" />
        </View>
      </Pressable>
      <View style={styles.passive}>
        <Icon name="ChevronRight" size={18} color={t.textFaint} />
      </View>
    </Animated.View>
  );
}

/** Comes in from above; the dot blinks as long as the call runs. */
function useMotion() {
  const reduceMotion = useReduceMotion();
  const y = useSharedValue(HIDDEN_Y);
  const opacity = useSharedValue(1);
  // `y` stays the same object between renders, so the bar slides in once and not again each time
  // `info` changes.
  useEffect(() => {
    y.value = withSpring(0, { mass: 1, damping: 20, stiffness: 200 }); // at once where motion is reduced
  }, [y]);
  useEffect(() => {
    // -1 repeats without end, and `true` runs every second round backwards: the dot fades from 1
    // to 0.2 and back instead of jumping. With reduced motion this never starts, and the dot stays
    // at 1.
    if (!reduceMotion) opacity.value = withRepeat(withTiming(0.2, BLINK), -1, true);
  }, [reduceMotion, opacity]);
  // Both styles follow their shared values without rendering the component again.
  const slide = useAnimatedStyle(() => ({ transform: [{ translateY: y.value }] }), [y]);
  const blink = useAnimatedStyle(() => ({ opacity: opacity.value }), [opacity]);
  return { slide, blink };
}

const styles = StyleSheet.create({
  bar: {
    position: "absolute",
    top: TOP,
    left: 12,
    right: 12,
    height: HEIGHT,
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    paddingLeft: 14,
    paddingRight: 10,
    borderWidth: 1,
    overflow: "hidden",
    boxShadow: "0 4px 14px rgba(0,0,0,0.25)",
  },
  /** Lies under what it shows: buttons can't stand in a button. */
  whole: { position: "absolute", inset: 0 },
  passive: { pointerEvents: "none" },
  dot: { width: 9, height: 9, borderRadius: 5, pointerEvents: "none" },
  texts: { flex: 1, pointerEvents: "none" },
  info: { fontSize: 12, lineHeight: 16 },
  button: {
    width: 36,
    height: 36,
    borderRadius: 18,
    alignItems: "center",
    justifyContent: "center",
  },
  hangup: { transform: [{ rotate: "135deg" }] },
});
