/*
 * Lays out a ringing call: the badge at the top, the caller in the middle and the buttons at the
 * bottom, over a backdrop that runs from the given colour to the accent. It knows nothing of the
 * call's state; whoever uses it passes the picture, the texts and the finished buttons. The
 * movement comes from useMotion, as one style for the dot and one for the ring.
 */
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { useIsSeen } from "@/components/shown";
import { FONTS, VAULT_DARK as t, useReduceMotion } from "@/theme";
import { Backdrop } from "../Backdrop";

interface RingingPageProps {
  color: string;
  /** In the middle of the ring. */
  picture: ReactNode;
  name: string;
  /**
   * Sets the name in the monospaced font at size 22; left out, it counts as false.
   */
  isBareId?: boolean;
  /** Under the name. */
  lines: readonly string[];
  below?: ReactNode;
  buttons: ReactNode;
}

/** What every call shows that rings here. */
export function RingingPage(props: RingingPageProps) {
  // The lines double as React keys, so two equal ones on a page would clash.
  const { color, picture, name, isBareId = false, lines, below, buttons } = props;
  const { t: translate } = useTranslation();
  const isSeen = useIsSeen();
  const { pulse, ring } = useMotion();
  return (
    <View style={styles.page}>
      <Backdrop top={color} bottom={t.accent} />
      <View style={styles.badge}>
        <Animated.View style={[styles.dot, pulse]} />
        <AppText t={t} kind="label" color={t.accent} style={styles.shrink}>
          {translate("incomingCall.e2eeCall")}
        </AppText>
      </View>
      <View style={styles.caller}>
        <Animated.View style={[styles.ring, ring]}>{picture}</Animated.View>
        <AppText
          t={t}
          kind="title"
          color="#ffffff"
          aria-live={isSeen ? "polite" : undefined} // mostly it is drawn before somebody looks
          numberOfLines={2}
          style={[styles.centred, isBareId && styles.bareId]}
        >
          {name}
        </AppText>
        {lines.map((line) => (
          <AppText key={line} t={t} kind="label" style={styles.centred}>
            {line}
          </AppText>
        ))}
        {below}
      </View>
      <View style={styles.buttons}>{buttons}</View>
    </View>
  );
}

/** Both stand still where the system is asked for fewer animations. */
function useMotion() {
  const reduceMotion = useReduceMotion();
  const opacity = useSharedValue(1);
  const scale = useSharedValue(1);
  useEffect(() => {
    // Leaving here keeps the starting values of 1, which mean full opacity and natural size.
    if (reduceMotion) return;
    const breath = { duration: 1500, easing: Easing.inOut(Easing.ease) };
    // Repeats without end and without running back: the dot fades from 1 to 0.5 in 1.5 seconds,
    // then starts over at 1.
    opacity.value = withRepeat(withTiming(0.5, breath), -1);
    // The last argument makes it run back, so a beat takes 1.2 seconds: 600 ms to grow and 600 ms
    // to shrink.
    scale.value = withRepeat(withTiming(1.15, { duration: 600 }), -1, true);
  }, [reduceMotion, opacity, scale]);
  // Reanimated applies these styles itself, so the page isn't rendered again for each frame.
  const pulse = useAnimatedStyle(() => ({ opacity: opacity.value }), [opacity]);
  const ring = useAnimatedStyle(() => ({ transform: [{ scale: scale.value }] }), [scale]);
  return { pulse, ring };
}

/**
 * Inside its borders the ring measures 144, which leaves 6 points around a picture of 132. Scaling
 * doesn't move the neighbours: at 1.15 the ring reaches about 11 points further down, well within
 * its bottom margin of 22.
 */
const styles = StyleSheet.create({
  page: { flex: 1, justifyContent: "space-between", paddingVertical: 32 },
  badge: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
    paddingHorizontal: 16,
  },
  shrink: { flexShrink: 1 },
  dot: { width: 8, height: 8, borderRadius: 4, backgroundColor: t.accent },
  caller: { alignItems: "center", gap: 10, paddingHorizontal: 24 },
  ring: {
    width: 148,
    height: 148,
    marginBottom: 22,
    borderRadius: 74,
    borderWidth: 2,
    borderColor: t.accent,
    alignItems: "center",
    justifyContent: "center",
  },
  centred: { textAlign: "center" },
  bareId: { fontFamily: FONTS.monoMedium, fontSize: 22 },
  buttons: { flexDirection: "row", justifyContent: "space-evenly", paddingHorizontal: 16 },
});
