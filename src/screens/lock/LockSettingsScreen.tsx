/*
 * Shows the lock preferences and writes changes back to the store. The toggles and radio rows take
 * their state from `usePreferences`, so they move when the store does and not on the tap itself.
 * Turning biometrics on goes through `asOwner`, and a new timeout is passed to `setLockTimeout`
 * together with it; turning biometrics off and hiding recents are written directly. The `element`
 * that comes with `asOwner` is rendered at the end of the page.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { BackButton } from "@/components/BackButton";
import { ScrollView } from "@/components/lists";
import { RadioRow } from "@/components/RadioRow";
import { Section } from "@/components/Section";
import { Toggle } from "@/components/Toggle";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { biometrics } from "@/platform/biometrics";
import { usePreferences } from "@/store/preferences";
import { useTheme } from "@/theme";
import { setLockTimeout } from "./config/lockSwitch";
import { useBiometricKind } from "./config/useBiometricKind";
import { useLockConfirm } from "./useLockConfirm";

/**
 * In minutes. 0 gets the text for locking immediately, the others the counted one, so 5 is
 * translated with a count of 5. The row of the last entry, 30, has no border below it.
 */
const TIMEOUTS_MIN = [0, 1, 5, 30] as const;

export function LockSettingsScreen({ onBack }: { onBack: () => void }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const { biometricsEnabled, hideRecents, lockTimeoutMin, set } = usePreferences();
  // Null hides the biometrics row but leaves the stored preference as it is.
  const hasBiometrics = useBiometricKind() !== null;
  const [isBusy, setBusy] = useState(false);
  const { asOwner, element } = useLockConfirm();

  const tellOfBiometrics = (text: string) =>
    themedAlert(translate("lockSettings.biometricsAlertTitle"), translate(text));
  const switchBiometricsOn = async () => {
    // Only null counts as not enrolled. A lookup that fails becomes true, so an error leads on to
    // the owner's confirmation and not to the alert.
    const isEnrolled = (await biometrics.enrolled().catch(() => true)) !== null;
    if (!isEnrolled) return tellOfBiometrics("lockSettings.notEnrolled");
    // The preference is written inside the callback, so it keeps its value unless `asOwner` runs
    // it.
    await asOwner(() => {
      tellOfBiometrics("lockSettings.biometricsAlertMsg");
      return set("biometricsEnabled", true);
    });
  };
  const changeBiometrics = async (wanted: boolean) => {
    // While one change is pending, a further tap on the row is dropped and not queued.
    if (isBusy) return;
    setBusy(true);
    try {
      await (wanted ? switchBiometricsOn() : set("biometricsEnabled", false));
    } finally {
      // Also after a failure, or the row would ignore taps for as long as the page is open.
      setBusy(false);
    }
  };

  return (
    <View style={{ flex: 1, backgroundColor: t.bg }}>
      <TopBar
        t={t}
        title={translate("lockSettings.title")}
        left={<BackButton t={t} label={translate("lockSettings.backA11y")} onPress={onBack} />}
      />
      <ScrollView contentContainerStyle={{ paddingBottom: bottom + 16 }}>
        <Section t={t} label={translate("lockSettings.security")}>
          {hasBiometrics ? (
            <Toggle
              t={t}
              label={translate("lockSettings.requireBiometrics")}
              sub={translate("lockSettings.bioUnlockDesc")}
              value={biometricsEnabled}
              onChange={(wanted) => void changeBiometrics(wanted)}
            />
          ) : null}
          <Toggle
            t={t}
            noBorder
            label={translate("lockSettings.hideRecents")}
            sub={translate("lockSettings.hideRecentsDesc")}
            value={hideRecents}
            onChange={(wanted) => void set("hideRecents", wanted)}
          />
        </Section>
        <Section t={t} label={translate("lockSettings.autoLockTimer")}>
          <View role="radiogroup" aria-label={translate("lockSettings.autoLockTimer")}>
            {TIMEOUTS_MIN.map((minutes) => (
              <RadioRow
                key={minutes}
                t={t}
                noBorder={minutes === TIMEOUTS_MIN.at(-1)}
                label={
                  minutes === 0
                    ? translate("lockSettings.immediately")
                    : translate("lockSettings.afterMinutes", { count: minutes })
                }
                isSelected={minutes === lockTimeoutMin}
                onPress={() => void setLockTimeout(minutes, asOwner)}
              />
            ))}
          </View>
        </Section>
      </ScrollView>
      {element}
    </View>
  );
}
