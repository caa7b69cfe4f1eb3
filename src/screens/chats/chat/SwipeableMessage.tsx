import { type ReactNode, useCallback, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { Gesture } from "react-native-gesture-handler";
import Animated, { useAnimatedStyle, useSharedValue, withSpring } from "react-native-reanimated";
import { scheduleOnRN } from "react-native-worklets";
import { AppText } from "@/components/AppText";
import { SwipeDetector } from "@/components/SwipeDetector";
import { useTheme } from "@/theme";

const HINT_WIDTH = 56;
const REPLY_THRESHOLD = 64;
const FURTHEST = 1.5 * HINT_WIDTH;
const SNAP_BACK_MS = 300;
const COMMIT = { mass: 1, damping: 18, stiffness: 220 };
const RETURN = { mass: 1, damping: 20, stiffness: 200 };

interface SwipeableMessageProps {
  children: ReactNode;
  onReply: () => void;
  disabled?: boolean;
}

/** A swipe to the left begins a reply. */
export function SwipeableMessage({ children, onReply, disabled = false }: SwipeableMessageProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const x = useSharedValue(0);
  const reply = useCallback(() => {
    onReply();
    // Not after the spring, which takes long to come to rest.
    setTimeout(() => {
      x.value = withSpring(0, RETURN);
    }, SNAP_BACK_MS);
  }, [onReply, x]);
  const gesture = useMemo(
    () =>
      Gesture.Pan()
        .enabled(!disabled)
        .activeOffsetX([-10, 10])
        .failOffsetY([-15, 15])
        .onUpdate(({ translationX }) => {
          "worklet";
          x.value = Math.min(0, Math.max(-FURTHEST, translationX));
        })
        .onEnd(({ translationX }) => {
          "worklet";
          if (translationX > -REPLY_THRESHOLD) {
            x.value = withSpring(0, RETURN);
            return;
          }
          x.value = withSpring(-HINT_WIDTH, COMMIT);
          scheduleOnRN(reply);
        }),
    [disabled, reply, x],
  );
  const place = useAnimatedStyle(() => ({ transform: [{ translateX: x.value }] }), [x]);
  const hint = useAnimatedStyle(() => ({ opacity: Math.min(1, -x.value / HINT_WIDTH) }), [x]);
  return (
    <View style={styles.all}>
      <Animated.View aria-hidden style={[styles.hint, { backgroundColor: t.accent }, hint]}>
        <AppText t={t} kind="strong" color={t.accentInk}>
          {translate("chat.replyIcon")}
        </AppText>
      </Animated.View>
      <SwipeDetector gesture={gesture}>
        <Animated.View style={place}>{children}</Animated.View>
      </SwipeDetector>
    </View>
  );
}

const styles = StyleSheet.create({
  all: { overflow: "hidden" },
  hint: {
    position: "absolute",
    top: 0,
    bottom: 0,
    right: 0,
    width: HINT_WIDTH,
    alignItems: "center",
    justifyContent: "center",
    borderRadius: 14,
  },
});
