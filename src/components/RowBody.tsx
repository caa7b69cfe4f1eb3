import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";

interface RowBodyProps {
  t: ThemePalette;
  icon?: ReactNode;
  label: string;
  sub?: string;
  color: string;
}

/** The icon and the texts of a line in a section. */
export function RowBody({ t, icon, label, sub, color }: RowBodyProps) {
  return (
    <>
      {icon ? <View style={styles.icon}>{icon}</View> : null}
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
