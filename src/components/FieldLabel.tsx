import { StyleSheet } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";

/** Over a field or a choice, in line with the names of sections. */
export const FieldLabel = ({ t, text }: { t: ThemePalette; text: string }) => (
  <AppText t={t} kind="label" style={styles.label}>
    {text}
  </AppText>
);

const styles = StyleSheet.create({ label: { paddingHorizontal: 4 } });
