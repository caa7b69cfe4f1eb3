import type { ReactNode } from "react";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";

interface RowBodyProps {
  t: ThemePalette;
  icon?: ReactNode;
  label: string;
  sub?: string;
  color: string;
}

/** The icon, a switch, and the margins. */
const BESIDE_WORDS_PX = 168;
/** Of a long word, in normal letters. */
const WORD_PX = 112;

/** The icon and the texts of a line in a section. Where letters are so large that words would break, no icon. */
export function RowBody({ t, icon, label, sub, color }: RowBodyProps) {
  const { width, fontScale } = useWindowDimensions();
  const hasIcon = icon && (width - BESIDE_WORDS_PX) / fontScale >= WORD_PX;
  return (
    <>
      {hasIcon ? <View style={styles.icon}>{icon}</View> : null}
      <View style={styles.texts}>
        <AppText t={t} color={color}>
          {label}
        </AppText>
        {sub ? (
          <AppText t={t} kind="secondary">
            {sub}
          </AppText>
        ) : null}
      </View>
    </>
  );
}

export const rowStyles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 16,
    paddingVertical: 10,
  },
  line: { borderBottomWidth: 1 },
  disabled: { opacity: 0.5 },
});

const styles = StyleSheet.create({
  icon: { width: 24, alignItems: "center" },
  texts: { flex: 1, gap: 2 },
});
