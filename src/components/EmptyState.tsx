/*
 * Centres an icon on a disc, a title and, where given, a text and a button. An absent or empty
 * text leaves out its element, so no extra gap remains.
 */
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { Icon } from "./Icon";
import type { IconName } from "./icons";
import { PrimaryButton } from "./PrimaryButton";

interface EmptyStateProps {
  t: ThemePalette;
  icon: IconName;
  title: string;
  text?: string;
  /**
   * Its fields are spread onto the button after the fixed props, so a field added here reaches the
   * button and would override full or style.
   */
  action?: {
    label: string;
    /** Read out by screen readers in place of the label. */
    "aria-label"?: string;
    onPress: () => void;
  };
}

/** Stands where a list would be. */
export function EmptyState({ t, icon, title, text, action }: EmptyStateProps) {
  return (
    <View style={styles.page}>
      <View style={[styles.disc, { backgroundColor: t.surface2 }]}>
        <Icon name={icon} size={32} color={t.textDim} />
      </View>
      <AppText t={t} kind="heading" style={styles.centred}>
        {title}
      </AppText>
      {text ? (
        <AppText t={t} kind="secondary" style={styles.centred}>
          {text}
        </AppText>
      ) : null}
      {action ? <PrimaryButton t={t} full={false} style={styles.button} {...action} /> : null}
    </View>
  );
}

/**
 * The radius is half the disc's side and has to change with it. The button centres itself, because
 * a Button that isn't full otherwise aligns to the start of its container.
 */
const styles = StyleSheet.create({
  page: { alignItems: "center", gap: 8, paddingHorizontal: 32, paddingVertical: 48 },
  disc: {
    width: 72,
    height: 72,
    borderRadius: 36,
    alignItems: "center",
    justifyContent: "center",
    marginBottom: 8,
  },
  centred: { textAlign: "center" },
  button: { alignSelf: "center", marginTop: 12 },
});
