import type { ReactNode } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";

interface TopBarProps {
  t: ThemePalette;
  title: string;
  left?: ReactNode;
  right?: ReactNode;
  big?: boolean;
  style?: StyleProp<ViewStyle>;
}

/** With an icon on both sides, no more letters of the large size fit on a small phone. */
const LARGE_TITLE_LENGTH = 15;

export function TopBar({ t, title, left, right, big = false, style }: TopBarProps) {
  const large = title.length > LARGE_TITLE_LENGTH ? styles.long : styles.large;
  return (
    <View style={[styles.bar, !big && [styles.line, { borderBottomColor: t.divider }], style]}>
      {left}
      <AppText
        t={t}
        kind="heading"
        numberOfLines={1}
        maxFontSizeMultiplier={big ? 1.2 : 1.4} // it is large as it is, and has one line
        style={[
          styles.title,
          big && large,
          left ? styles.afterLeft : null,
          right ? styles.beforeRight : null,
        ]}
      >
        {title}
      </AppText>
      {right ? <View style={styles.right}>{right}</View> : null}
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    flexDirection: "row",
    alignItems: "center",
    minHeight: 60, // with buttons or without
    paddingHorizontal: 4,
    paddingVertical: 6,
  },
  line: { borderBottomWidth: 1 },
  title: { flex: 1, paddingHorizontal: 12 },
  afterLeft: { paddingLeft: 4 },
  beforeRight: { paddingRight: 4 },
  large: { fontSize: 28, lineHeight: 36, letterSpacing: -0.5 },
  long: { fontSize: 20, lineHeight: 26, letterSpacing: -0.3 },
  right: { flexDirection: "row", alignItems: "center" },
});
