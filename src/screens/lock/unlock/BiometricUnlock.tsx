/*
 * Shows the sensor button with two pulsing rings and runs the biometric prompt behind it. One
 * function asks, on mounting as well as on a tap. Its outcome calls `onUnlock` after a short
 * delay, hands over to `onPin`, or changes the status text under the sensor. One ref keeps a
 * second prompt from starting while the first is open, and another holds the newest callbacks for
 * answers that come late.
 */
import { useCallback, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withDelay,
  withRepeat,
  withTiming,
} from "react-native-reanimated";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { biometrics } from "@/platform/biometrics";
import type { BiometricKind } from "@/platform/biometrics/types";
import { withPickingGuard } from "@/platform/pickers/picking";
import { useReduceMotion, useTheme } from "@/theme";

/** The user sees that it worked. */
const UNLOCK_DELAY_MS = 350;
const SENSOR_SIZE = 112;

interface BiometricUnlockProps {
  kind: BiometricKind;
  onUnlock: () => void;
  /** Missing where there is no PIN. */
  onPin?: () => void;
}

/** Asks as soon as it appears, and again with each tap on the sensor. */
export function BiometricUnlock({ kind, onUnlock, onPin }: BiometricUnlockProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isFace = kind === "face";
  // The last part of a key under `lock.`, so each value set here needs its translation. `kind`
  // decides only the first one.
  const [status, setStatus] = useState(isFace ? "lookAtDevice" : "touchSensor");
  // A ref and no state: a second tap sees it at once, without waiting for a render.
  const isAsking = useRef(false);
  // Kept out of the dependencies of `ask`. Otherwise a parent that passes a new function with each
  // render would change `ask`, and the effect below would prompt again.
  const leads = useRef({ onUnlock, onPin });
  leads.current = { onUnlock, onPin };

  const ask = useCallback(async () => {
    if (isAsking.current) return;
    isAsking.current = true;
    setStatus("scanningBio");
    try {
      const [message, pinLabel] = [
        translate("lock.promptMessage"),
        translate("lock.fallbackLabel"),
      ];
      const outcome = await withPickingGuard(() => biometrics.ask(message, pinLabel));
      if (outcome === "ok") {
        setStatus("unlocked");
        setTimeout(() => leads.current.onUnlock(), UNLOCK_DELAY_MS);
      } else if (outcome === "failed") setStatus("bioFailed");
      else if (leads.current.onPin) leads.current.onPin();
      else setStatus("bioCancelled");
    } catch {
      // A rejected prompt ends here, so the line that frees the sensor for the next tap is still
      // reached.
      setStatus("bioUnavailable");
    }
    isAsking.current = false;
  }, [translate]);
  // `void` makes the arrow return undefined, as React would take a returned promise for a
  // clean-up.
  useEffect(() => void ask(), [ask]);

  return (
    <View style={styles.all}>
      <View style={styles.sensor}>
        <Ring color={t.accent} delayMs={0} />
        <Ring color={t.accent} delayMs={300} />
        <Pressable
          role="button"
          aria-label={translate("lock.useBiometrics")}
          onPress={() => void ask()}
          style={[styles.button, { backgroundColor: t.surface, borderColor: t.accent }]}
        >
          <Icon name={isFace ? "ScanFace" : "Fingerprint"} size={52} color={t.accent} />
        </Pressable>
      </View>
      <AppText t={t} role="status">
        {translate(`lock.${status}`)}
      </AppText>
      <AppText t={t} kind="label" style={styles.note}>
        {translate(isFace ? "lock.faceIdLabel" : "lock.fingerprintUnlockLabel")}
      </AppText>
      {onPin ? (
        <GhostButton
          t={t}
          full={false}
          style={styles.pin}
          label={translate("lock.usePinInstead")}
          onPress={onPin}
        />
      ) : null}
    </View>
  );
}

function Ring({ color, delayMs }: { color: string; delayMs: number }) {
  const reduceMotion = useReduceMotion();
  const grown = useSharedValue(0);
  useEffect(() => {
    // The value then keeps its 0, which is a still ring of half size.
    if (reduceMotion) return;
    const growth = { duration: 1_800, easing: Easing.inOut(Easing.ease) };
    // The delay stands outside the repetition, so it is waited for once and the second ring stays
    // 300 ms behind the first. -1 repeats without end.
    grown.value = withDelay(delayMs, withRepeat(withTiming(1, growth), -1));
  }, [grown, delayMs, reduceMotion]);
  // At 0 the ring is 90 wide with opacity 0.6, at 0.5 it is 153 wide with 0.3, and at 1 it is 216
  // wide and invisible. So the jump back to 0 isn't seen at the outer edge.
  const look = useAnimatedStyle(
    () => ({
      opacity: 0.6 * (1 - grown.value),
      transform: [{ scale: 0.5 + 0.7 * grown.value }],
    }),
    [grown],
  );
  return <Animated.View style={[styles.ring, { borderColor: color }, look]} />;
}

const styles = StyleSheet.create({
  all: { alignItems: "center", gap: 18 },
  sensor: { width: 180, height: 180, alignItems: "center", justifyContent: "center" },
  button: {
    width: SENSOR_SIZE,
    height: SENSOR_SIZE,
    borderRadius: SENSOR_SIZE / 2,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  ring: { position: "absolute", width: 180, height: 180, borderRadius: 90, borderWidth: 2 },
  note: { fontSize: 10, textAlign: "center" },
  pin: { alignSelf: "center" },
});
