/*
 * Draws a box bordered in the warning colour, with a shield icon and, beside it, an optional
 * strong title above a text that wraps in the remaining width.
 */
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { ThemePalette } from "@/theme";

interface WarningBoxProps {
  t: ThemePalette;
  /**
   * An empty title counts as none, so no blank line is left above the text.
   */
  title?: string;
  text: string;
}

export function WarningBox({ t, title, text }: WarningBoxProps) {
  return (
    <View style={[styles.box, { borderColor: `${t.warn}66`, borderRadius: t.radius }]}>
      <Icon name="ShieldAlert" color={t.warn} />
      <View style={styles.texts}>
        {title ? (
          <AppText t={t} kind="strong">
            {title}
          </AppText>
        ) : null}
        <AppText t={t} kind="secondary">
          {text}
        </AppText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  box: { flexDirection: "row", gap: 12, padding: 16, borderWidth: 1 },
  texts: { flex: 1, gap: 4 },
});
