/*
 * Draws the locked page and decides between number pad and biometrics. useWays looks up once what
 * the phone offers, and usePinEntry brings its own ready flag; until both have answered, the page
 * stays empty. PIN and finger end in the same unlock, but a finger first has showLast bring back
 * the decoy or the real data and is noted with the attempts. Beside that, the mark at the top
 * takes in taps and holds for the panic gesture, whichever way is shown.
 */
import { useCallback, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { ScrollView } from "@/components/lists";
import { OrvelMark } from "@/components/OrvelMark";
import { isDecoyLast } from "@/db/decoyData";
import { biometrics } from "@/platform/biometrics";
import type { BiometricKind } from "@/platform/biometrics/types";
import { readAgain } from "@/platform/time/readAgain";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { showDecoy, showReal } from "@/store/lock/modeSwitch";
import { hasStoredPIN } from "@/store/lock/pin";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { Numpad } from "./Numpad";
import { PinDots } from "./PinDots";
import { BiometricUnlock } from "./unlock/BiometricUnlock";
import { useHold } from "./unlock/useHold";
import { usePanicGesture } from "./unlock/usePanicGesture";
import { usePinEntry } from "./unlock/usePinEntry";
import { useLowWindow } from "./useLowWindow";

interface LockScreenProps {
  onUnlock: () => void;
  onPanic: () => void;
}

const LONG_PRESS_MS = 3_000;
/**
 * The page stays empty until the lookup has ended, so one that hangs may hold up the number pad
 * for three seconds at most.
 */
const BIOMETRICS_LIMIT_MS = 3_000;

type Mode = "pin" | "biometric";

/** Opens the app: with the PIN, a finger, or the PIN of the decoy. */
export function LockScreen({ onUnlock, onPanic }: LockScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const isLow = useLowWindow();
  const wantsBiometrics = usePreferences((s) => s.biometricsEnabled);
  const { hasPin, kind } = useWays();
  const [chosen, setMode] = useState<Mode | null>(null);
  const gesture = usePanicGesture(onPanic);
  // Holding is timed here and not by the Pressable, whose own long press does nothing but keep a
  // long touch from counting as a tap.
  const hold = useHold(gesture.registerLongPress);
  const unlock = useCallback(() => {
    hold.stop(); // the page may stay for a moment
    onUnlock();
  }, [hold, onUnlock]);
  const pin = usePinEntry(unlock);
  const canUseBiometrics = kind !== null && wantsBiometrics;
  // The user's choice goes first. Otherwise a stored PIN means the pad, and biometrics come first
  // only without one: hasPin false with a wanted fingerprint gives "biometric", hasPin false with
  // none still gives "pin".
  const mode: Mode = chosen ?? (hasPin || !canUseBiometrics ? "pin" : "biometric");
  // Must come after all hooks, which have to run in the same order on each render. hasPin null
  // would otherwise show the pad briefly to somebody who has no PIN.
  if (hasPin === null || !pin.isReady)
    return <View style={[styles.page, { backgroundColor: t.bg }]} />;
  return (
    <ScrollView
      style={[styles.page, { backgroundColor: t.bg }]}
      contentContainerStyle={[
        styles.content,
        isLow && styles.contentLow,
        { paddingBottom: bottom + (isLow ? 8 : 32) },
      ]}
    >
      <Pressable
        testID="lock-mark"
        aria-hidden
        {...hold.press}
        onPress={({ nativeEvent }) => gesture.registerTap(nativeEvent.timestamp)}
        onLongPress={() => {}} // which is no tap
        delayLongPress={LONG_PRESS_MS}
        style={styles.mark}
      >
        <View
          style={[
            styles.badge,
            isLow && styles.badgeLow,
            { backgroundColor: t.surface, borderColor: t.border },
          ]}
        >
          <OrvelMark t={t} size={isLow ? 28 : 44} />
        </View>
        <AppText t={t} kind="label" style={styles.name}>
          CORVANE
        </AppText>
      </Pressable>
      {mode === "biometric" && kind ? (
        <BiometricUnlock
          kind={kind}
          onUnlock={() => void Promise.all([showLast(hasPin), pin.noteFinger()]).then(unlock)}
          onPin={hasPin ? () => setMode("pin") : undefined}
        />
      ) : (
        <View style={[styles.pin, isLow && styles.pinLow]}>
          <AppText t={t} kind="heading" role="heading">
            {translate("lock.enterPin")}
          </AppText>
          <PinDots
            t={t}
            count={pin.entry.length}
            shakes={pin.shakes}
            isWrong={pin.message !== ""}
          />
          <AppText t={t} role="alert" color={t.danger} style={styles.message}>
            {pin.message}
          </AppText>
          <Numpad t={t} onDigit={pin.handleDigit} onDelete={pin.handleDelete} />
          {canUseBiometrics ? (
            <GhostButton
              t={t}
              full={false}
              style={styles.other}
              label={translate("lock.useBiometrics")}
              onPress={() => {
                // Digits typed halfway would otherwise still be there on coming back to the pad.
                pin.clear();
                setMode("biometric");
              }}
            />
          ) : null}
        </View>
      )}
    </ScrollView>
  );
}

/** What was opened last, also before a restart. The way from the decoy to the rest is the PIN. */
async function showLast(hasPin: boolean): Promise<void> {
  // Without a PIN there would be no way back out of the decoy, so the real data is shown then. If
  // the note can't be read, nothing is changed.
  if (await isDecoyLast().catch(() => false)) await (hasPin ? showDecoy() : showReal());
}

/** Null: not known yet. */
function useWays(): { hasPin: boolean | null; kind: BiometricKind | null } {
  // Both answers are kept in one state and set together, so the screen never sees hasPin known
  // while kind is still being looked up.
  const [ways, setWays] = useState<{ hasPin: boolean | null; kind: BiometricKind | null }>({
    hasPin: null,
    kind: null,
  });
  useEffect(() => {
    let isWanted = true;
    const look = async () => {
      const hasPin = await readAgain(hasStoredPIN).catch(() => true); // in doubt it can be typed
      const enrolled = withTimeLimit(BIOMETRICS_LIMIT_MS, "", () => biometrics.enrolled());
      // A failed lookup counts as no biometrics, which leaves the PIN.
      const kind = await enrolled.catch(() => null);
      if (isWanted) setWays({ hasPin, kind });
    };
    void look();
    // An answer that comes after the screen has gone is dropped.
    return () => {
      isWanted = false;
    };
  }, []);
  return ways;
}

/**
 * flexGrow centres the content on a tall window and lets it scroll on one that is too low. The
 * styles for low windows are laid over the others and change only what they name.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  content: {
    flexGrow: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 28,
    paddingHorizontal: 24,
    paddingTop: 32,
  },
  contentLow: { gap: 12, paddingTop: 8 },
  mark: { alignItems: "center", gap: 12 },
  badge: {
    width: 88,
    height: 88,
    borderRadius: 44,
    borderWidth: 1,
    alignItems: "center",
    justifyContent: "center",
  },
  badgeLow: { width: 56, height: 56 },
  name: { fontSize: 11, letterSpacing: 4 },
  pin: { alignItems: "center", alignSelf: "stretch", gap: 18 },
  pinLow: { gap: 8 },
  message: { minHeight: 44, textAlign: "center" }, // two lines, or the keys would jump
  other: { alignSelf: "center" },
});
