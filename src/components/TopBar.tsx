/*
 * Lays out a page's title between optional content on its left and right. A big bar has no line
 * below it and picks one of two letter sizes by the title's length and the room the window leaves;
 * any other bar keeps the size of the heading kind. The choice is made from an estimate, without
 * measuring the text, so it is there at the first render.
 */
import type { ReactNode } from "react";
import {
  type StyleProp,
  StyleSheet,
  useWindowDimensions,
  View,
  type ViewStyle,
} from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { TOUCH_SIZE } from "./metrics";

interface TopBarProps {
  t: ThemePalette;
  title: string;
  left?: ReactNode;
  right?: ReactNode;
  big?: boolean;
  style?: StyleProp<ViewStyle>;
}

/** Longer titles have smaller letters, on every phone. */
const LARGE_TITLE_LENGTH = 15;
const LARGE_LETTER_PX = 16;
/** Icons on both sides, and the margins. */
const BESIDE_TITLE_PX = 2 * TOUCH_SIZE + 24;
/** They are large as they are. */
const LARGE_SCALE_LIMIT = 1.2;

export function TopBar({ t, title, left, right, big = false, style }: TopBarProps) {
  const { width, fontScale } = useWindowDimensions();
  const letterPx = LARGE_LETTER_PX * Math.min(fontScale, LARGE_SCALE_LIMIT);
  // How many letters are taken to fit in one line. With 160 left beside the icons that is 10 at a
  // font scale of 1, and about 8.3 at 1.5, which counts as 1.2 (19.2 a letter). On wide screens
  // the limit of 15 holds.
  const fitting = Math.min(LARGE_TITLE_LENGTH, (width - BESIDE_TITLE_PX) / letterPx);
  const large = title.length > fitting ? styles.long : styles.large;
  return (
    <View style={[styles.bar, !big && [styles.line, { borderBottomColor: t.divider }], style]}>
      {left}
      <AppText
        t={t}
        kind="heading"
        aria-live="polite" // another page has come
        numberOfLines={2}
        maxFontSizeMultiplier={big ? LARGE_SCALE_LIMIT : 1.4}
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
  title: { flex: 1, minWidth: 0, paddingHorizontal: 12, textAlign: "left" },
  afterLeft: { paddingLeft: 4 },
  beforeRight: { paddingRight: 4 },
  large: { fontSize: 28, lineHeight: 36, letterSpacing: -0.5 },
  long: { fontSize: 20, lineHeight: 26, letterSpacing: -0.3 },
  right: { flexDirection: "row", alignItems: "center" },
});
