import type { ReactNode } from "react";
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from "react-native";
import type { ThemePalette } from "@/theme";

interface TopBarProps {
  t: ThemePalette;
  title: string;
  left?: ReactNode;
  right?: ReactNode;
  big?: boolean;
  style?: StyleProp<ViewStyle>;
}

export function TopBar({ t, title, left, right, big = false, style }: TopBarProps) {
  return (
    <View style={[styles.bar, !big && [styles.line, { borderBottomColor: t.divider }], style]}>
      {left}
      <Text
        role="heading"
        numberOfLines={1}
        style={[styles.title, big && styles.big, { color: t.text, fontFamily: t.fontDisplay }]}
      >
        {title}
      </Text>
      {right ? <View style={styles.right}>{right}</View> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    flexDirection: "row",
    alignItems: "center",
    gap: 4,
    minHeight: 56,
    paddingHorizontal: 8,
    paddingVertical: 6,
  },
  line: { borderBottomWidth: 1 },
  title: { flex: 1, fontSize: 18, paddingHorizontal: 8 },
  big: { fontSize: 28, letterSpacing: -0.5 },
  right: { flexDirection: "row", alignItems: "center" },
});
