/*
 * Fills an onboarding stage with a turning ring around a key, two lines of text and a bar that
 * grows, above a button to skip. The motion depends on time alone and isn't tied to any real work.
 * Both animations start when their parts mount and run on shared values, and the only thing passed
 * back to the parent is the press on the button.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { TOUCH_SIZE } from "@/components/metrics";
import { type ThemePalette, useTheme } from "@/theme";
import { Stage } from "./Stage";

/**
 * Also the time the bar takes to fill. It is exported so that other code can keep to the same
 * limit.
 */
export const LONGEST_GENERATION_MS = 10_000;
const TURN_MS = 1_400;

/**
 * Skipping is left wholly to the parent: nothing here stops or changes state on a press.
 */
export function Generating({ onSkip }: { onSkip: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Stage
      buttons={
        <Pressable role="button" onPress={onSkip} style={styles.skip}>
          <AppText t={t} kind="label">
            {translate("onboarding.skipAnimation")}
          </AppText>
        </Pressable>
      }
    >
      <View style={styles.page}>
        <KeySpinner t={t} />
        <View style={styles.texts}>
          <AppText t={t} kind="title" aria-live="polite" style={styles.centred}>
            {translate("onboarding.generatingTitle")}
          </AppText>
          <AppText t={t} kind="mono" color={t.textDim} style={styles.centred}>
            {translate("onboarding.generatingSubtitle")}
          </AppText>
        </View>
        <Progress t={t} />
      </View>
    </Stage>
  );
}

/**
 * Only the ring turns. The key is its sibling and not its child, so the icon stays upright.
 */
function KeySpinner({ t }: { t: ThemePalette }) {
  const turn = useSharedValue(0);
  useEffect(() => {
    // Ends at a full turn and starts over from 0, which is the same angle, so the endless repeat
    // shows no jump.
    turn.value = withRepeat(withTiming(360, { duration: TURN_MS, easing: Easing.linear }), -1);
  }, [turn]);
  // One side of the ring's border has the accent colour; without it the turning of an even circle
  // couldn't be seen.
  const look = useAnimatedStyle(() => ({ transform: [{ rotate: `${turn.value}deg` }] }), [turn]);
  return (
    <View style={styles.spinner}>
      <Animated.View
        style={[styles.ring, { borderColor: t.surface3, borderTopColor: t.accent }, look]}
      />
      <View style={[styles.key, { backgroundColor: t.surface }]}>
        <Icon name="Key" size={26} color={t.accent} />
      </View>
    </View>
  );
}

/**
 * Grows evenly to its full width: after 5 of the 10 seconds it stands at 50%. It doesn't repeat,
 * so it stays full if the page is still there afterwards.
 */
function Progress({ t }: { t: ThemePalette }) {
  const share = useSharedValue(0);
  useEffect(() => {
    share.value = withTiming(100, { duration: LONGEST_GENERATION_MS, easing: Easing.linear });
  }, [share]);
  // A percentage follows the width of the track, which therefore needn't be measured.
  const look = useAnimatedStyle(() => ({ width: `${share.value}%` }), [share]);
  return (
    <View style={[styles.track, { backgroundColor: t.surface3 }]}>
      <Animated.View style={[styles.fill, { backgroundColor: t.accent }, look]} />
    </View>
  );
}

/**
 * Outer sizes of ring and disc. Centred in 96, a disc of 60 leaves 18 on each side, of which the
 * ring's border takes 2.
 */
const RING = 96;
const KEY = 60;

/**
 * The ring is positioned absolutely so that it takes no room from the disc, which is centred in
 * the same square.
 */
const styles = StyleSheet.create({
  page: { flexGrow: 1, alignItems: "center", justifyContent: "center", gap: 32 },
  texts: { gap: 8 },
  centred: { textAlign: "center" },
  spinner: { width: RING, height: RING, alignItems: "center", justifyContent: "center" },
  ring: {
    position: "absolute",
    width: RING,
    height: RING,
    borderRadius: RING / 2,
    borderWidth: 2,
  },
  key: {
    width: KEY,
    height: KEY,
    borderRadius: KEY / 2,
    alignItems: "center",
    justifyContent: "center",
  },
  track: { alignSelf: "stretch", height: 3, borderRadius: 2, overflow: "hidden" },
  fill: { height: 3 },
  skip: { minHeight: TOUCH_SIZE, alignItems: "center", justifyContent: "center" },
});
