import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { type ThemePalette, useTheme } from "@/theme";
import { AppText } from "./AppText";
import { Button } from "./Button";
import { ButtonRow } from "./ButtonRow";
import { GhostButton } from "./GhostButton";
import { ScrollView } from "./lists";
import { OverlayModal } from "./OverlayModal";
import { PrimaryButton } from "./PrimaryButton";
import { type AlertButton, type AlertEntry, dismissAlert, hostAlerts } from "./themedAlert";

/** Draws the alerts that wait, one at a time. The app has exactly one. */
export function AlertHost() {
  const { t } = useTheme();
  const [entry, setEntry] = useState<AlertEntry | null>(null);
  // Named by its entry: a late tap on it can't hide the alert that follows.
  const [answered, setAnswered] = useState<AlertEntry | null>(null);

  const [working, setWorking] = useState<AlertButton | null>(null);

  useEffect(() => hostAlerts(setEntry), []);

  // Without an alert there is no modal: each new one must lie above the modals that are open.
  if (!entry) return null;

  const dismiss = (onPress?: () => void) => {
    setAnswered(entry);
    dismissAlert(entry, onPress);
  };
  const press = (button: AlertButton) => {
    if (!button.work) return dismiss(button.onPress);
    setWorking(button);
    button.work().then(
      () => dismiss(),
      () => dismiss(),
    );
  };
  return (
    <OverlayModal
      visible={entry !== answered}
      onClose={() => dismiss(entry.buttons.find((b) => b.style === "cancel")?.onPress)}
    >
      {/* With buttons of its own: those of the alert before it would still answer that one for a moment. */}
      <AlertCard key={entry.id} t={t} entry={entry} working={working} onButton={press} />
    </OverlayModal>
  );
}

interface AlertCardProps {
  t: ThemePalette;
  entry: AlertEntry;
  working: AlertButton | null;
  onButton: (button: AlertButton) => void;
}

function AlertCard({ t, entry, working, onButton }: AlertCardProps) {
  const { title, message, buttons } = entry;
  const stacked = buttons.length > 2;
  const actions = buttons.map((button, index) => (
    <AlertAction
      // biome-ignore lint/suspicious/noArrayIndexKey: the buttons of an alert never change
      key={index}
      t={t}
      button={button}
      busy={button === working}
      onPress={() => onButton(button)}
    />
  ));
  return (
    <View
      role="alert"
      style={[
        styles.card,
        { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radiusL },
      ]}
    >
      <ScrollView style={styles.texts} contentContainerStyle={styles.textsContent}>
        <AppText t={t} kind="heading">
          {title}
        </AppText>
        {message ? (
          <AppText t={t} color={t.textDim}>
            {message}
          </AppText>
        ) : null}
      </ScrollView>
      {stacked ? (
        <View style={styles.column}>{actions}</View>
      ) : (
        <ButtonRow gap={10}>{actions}</ButtonRow>
      )}
    </View>
  );
}

interface AlertActionProps {
  t: ThemePalette;
  button: AlertButton;
  busy: boolean;
  onPress: () => void;
}

function AlertAction({ t, button, busy, onPress }: AlertActionProps) {
  const { t: translate } = useTranslation();
  const label = button.text === "OK" ? translate("common.ok", "OK") : button.text;
  const props = { t, label, busy, onPress, style: styles.button };
  if (button.style === "cancel") return <GhostButton {...props} />;
  if (button.style !== "destructive") return <PrimaryButton {...props} />;
  return <Button {...props} ink="#ffffff" look={{ backgroundColor: t.danger }} />;
}

const styles = StyleSheet.create({
  card: { width: "100%", maxWidth: 360, maxHeight: "100%", borderWidth: 1, padding: 20, gap: 20 },
  texts: { flexGrow: 0, flexShrink: 1 },
  textsContent: { gap: 8 },
  column: { gap: 10 },
  button: { flexGrow: 1, paddingHorizontal: 12 },
});
