/*
 * Offers the two ways out when the stored data can't be opened: to restore or to reset. Both take
 * the same path: a button asks for confirmation, and only the destructive answer runs the action
 * that the parent passed in. While it runs, a spinner takes the place of both buttons. The work
 * itself, and leaving this screen afterwards, are the parent's part.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ActivityIndicator, StyleSheet, View } from "react-native";
import Svg, { Circle, Path, Rect } from "react-native-svg";
import { AppText } from "@/components/AppText";
import { GhostButton } from "@/components/GhostButton";
import { PrimaryButton } from "@/components/PrimaryButton";
import { themedAlert } from "@/components/themedAlert";
import { type ThemePalette, useTheme } from "@/theme";
import { Notice } from "./Notice";

/**
 * Both promises must settle, for the buttons come back only then.
 */
interface StorageLockedScreenProps {
  onRestore: () => Promise<void>;
  onReset: () => Promise<void>;
}

/** The database is there, and its key isn't. */
export function StorageLockedScreen({ onRestore, onReset }: StorageLockedScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const [isBusy, setBusy] = useState(false);
  // Busy is set before the action starts, so the buttons are gone and no second action can be
  // begun beside it. A rejection is dropped and the buttons return either way, which lets the user
  // try again.
  const run = (action: () => Promise<void>) => {
    setBusy(true);
    action()
      .catch(() => {})
      .finally(() => setBusy(false));
  };
  // Takes a translation key for the button, not its text. Title and body are the same for both
  // actions, so this label alone tells the user which one is about to run. Cancel has no handler
  // and changes nothing.
  const confirm = (button: string, action: () => Promise<void>) =>
    themedAlert(translate("storageLocked.confirmTitle"), translate("storageLocked.confirmBody"), [
      { text: translate("common.cancel"), style: "cancel" },
      { text: translate(button), style: "destructive", onPress: () => run(action) },
    ]);
  return (
    <View aria-label={translate("storageLocked.status")} style={styles.page}>
      <Notice
        status={{ text: translate("storageLocked.status"), color: t.danger }}
        picture={<Padlock t={t} />}
        title={translate("storageLocked.title")}
        texts={[translate("storageLocked.desc")]}
      >
        <AppText t={t} kind="secondary" color={t.textFaint} style={styles.why}>
          {translate("storageLocked.why")}
        </AppText>
        {isBusy ? (
          <ActivityIndicator color={t.accent} size="large" />
        ) : (
          <View style={styles.buttons}>
            <PrimaryButton
              t={t}
              label={translate("storageLocked.restore")}
              onPress={() => confirm("storageLocked.confirmRestore", onRestore)}
            />
            <GhostButton
              t={t}
              label={translate("storageLocked.reset")}
              onPress={() => confirm("storageLocked.confirmReset", onReset)}
            />
          </View>
        )}
      </Notice>
    </View>
  );
}

/**
 * The shackle is 28 wide, from 42 to 70, and its legs end at 50, where the body begins. The cross
 * is centred on 56,67, the middle of the body.
 */
function Padlock({ t }: { t: ThemePalette }) {
  return (
    <Svg aria-hidden width={112} height={112} viewBox="0 0 112 112" fill="none">
      <Circle
        cx={56}
        cy={56}
        r={54}
        stroke={t.danger}
        strokeWidth={1.5}
        strokeDasharray="4 6"
        opacity={0.6}
      />
      <Path d="M42 50V42a14 14 0 0 1 28 0v8" stroke={t.danger} strokeWidth={2.4} />
      <Rect x={34} y={50} width={44} height={34} rx={6} stroke={t.danger} strokeWidth={2.4} />
      <Path
        d="M49 60 63 74M63 60 49 74"
        stroke={t.danger}
        strokeWidth={2.4}
        strokeLinecap="round"
      />
    </Svg>
  );
}

/**
 * Notice centres its children, so the buttons need `stretch` to take the full width.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  why: { textAlign: "center" },
  buttons: { alignSelf: "stretch", gap: 12 },
});
