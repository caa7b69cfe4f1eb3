import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  Pressable,
  ScrollView,
  StyleSheet,
  Text,
  type TextStyle,
  View,
  type ViewStyle,
} from "react-native";
import { FONTS, type ThemePalette, useTheme } from "@/theme";
import { OverlayModal } from "./OverlayModal";
import { type AlertButton, type AlertEntry, dismissAlert, hostAlerts } from "./themedAlert";

/** Draws the alerts that wait, one at a time. The app has exactly one. */
export function AlertHost() {
  const { t } = useTheme();
  const [entry, setEntry] = useState<AlertEntry | null>(null);
  // Named by its entry: a late tap on it can't hide the alert that follows.
  const [answered, setAnswered] = useState<AlertEntry | null>(null);

  useEffect(() => hostAlerts(setEntry), []);

  // Without an alert there is no modal: each new one must lie above the modals that are open.
  if (!entry) return null;

  const dismiss = (onPress?: () => void) => {
    setAnswered(entry);
    dismissAlert(entry, onPress);
  };
  return (
    <OverlayModal
      visible={entry !== answered}
      onClose={() => dismiss(entry.buttons.find((b) => b.style === "cancel")?.onPress)}
    >
      <AlertCard t={t} entry={entry} onButton={(button) => dismiss(button.onPress)} />
    </OverlayModal>
  );
}

interface AlertCardProps {
  t: ThemePalette;
  entry: AlertEntry;
  onButton: (button: AlertButton) => void;
}

function AlertCard({ t, entry, onButton }: AlertCardProps) {
  const { title, message, buttons } = entry;
  const stacked = buttons.length > 2;
  return (
    <View
      role="alert"
      style={[
        styles.card,
        { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radiusL },
      ]}
    >
      <ScrollView style={styles.texts} contentContainerStyle={styles.textsContent}>
        <Text role="heading" style={[styles.title, { color: t.text, fontFamily: t.fontDisplay }]}>
          {title}
        </Text>
        {message ? (
          <Text style={[styles.message, { color: t.textDim, fontFamily: t.font }]}>{message}</Text>
        ) : null}
      </ScrollView>
      <View style={stacked ? styles.column : styles.line}>
        {buttons.map((button, index) => (
          <AlertAction
            // biome-ignore lint/suspicious/noArrayIndexKey: the buttons of an alert never change
            key={index}
            t={t}
            button={button}
            stacked={stacked}
            onPress={() => onButton(button)}
          />
        ))}
      </View>
    </View>
  );
}

function buttonLook(t: ThemePalette, style: AlertButton["style"]): [ViewStyle, TextStyle] {
  if (style === "destructive") return [{ backgroundColor: t.danger }, { color: "#ffffff" }];
  if (style === "cancel")
    return [{ borderWidth: 1, borderColor: t.borderStrong }, { color: t.text }];
  return [{ backgroundColor: t.accent }, { color: t.accentInk }];
}

interface AlertActionProps {
  t: ThemePalette;
  button: AlertButton;
  stacked: boolean;
  onPress: () => void;
}

function AlertAction({ t, button, stacked, onPress }: AlertActionProps) {
  const { t: translate } = useTranslation();
  const label = button.text === "OK" ? translate("common.ok", "OK") : button.text;
  const [look, ink] = buttonLook(t, button.style);
  return (
    <Pressable
      role="button"
      aria-label={label}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { borderRadius: t.radius },
        !stacked && styles.equal,
        look,
        pressed && styles.pressed,
      ]}
    >
      <Text style={[styles.label, ink]}>{label}</Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: { width: "100%", maxWidth: 360, maxHeight: "100%", borderWidth: 1, padding: 20, gap: 20 },
  texts: { flexGrow: 0, flexShrink: 1 },
  textsContent: { gap: 8 },
  title: { fontSize: 19 },
  message: { fontSize: 15, lineHeight: 22 },
  line: { flexDirection: "row", gap: 10 },
  column: { gap: 10 },
  button: {
    minHeight: 48,
    paddingHorizontal: 12,
    paddingVertical: 10,
    alignItems: "center",
    justifyContent: "center",
  },
  equal: { flex: 1 },
  pressed: { opacity: 0.75 },
  label: { fontFamily: FONTS.semiBold, fontSize: 16, textAlign: "center" },
});
