/*
 * Draws one connection mode as a radio button with a name and an explanation below it. It holds no
 * choice of its own: isChosen comes from the parent and a tap goes back through onPress, so it is
 * up to the parent that just one row is checked.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import type { ConnectionMode } from "@/net/bridges";
import { useTheme } from "@/theme";

interface ModeRowProps {
  mode: ConnectionMode;
  isChosen: boolean;
  /**
   * Leaves out the line below the row, so that lines stand only between rows.
   */
  isLast: boolean;
  onPress: () => void;
}

/**
 * The mode is part of both translation keys, so a new one needs a text under `mode` and another
 * under `modeSub`.
 */
export function ModeRow({ mode, isChosen, isLast, onPress }: ModeRowProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  return (
    <Pressable
      role="radio"
      aria-checked={isChosen}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        !isLast && [styles.line, { borderBottomColor: t.divider }],
        pressed && { backgroundColor: t.surface2 },
      ]}
    >
      <View style={[styles.circle, { borderColor: isChosen ? t.accent : t.textFaint }]}>
        {isChosen ? <View style={[styles.dot, { backgroundColor: t.accent }]} /> : null}
      </View>
      <View style={styles.texts}>
        <AppText t={t} kind={isChosen ? "strong" : "body"}>
          {translate(`torConnection.mode.${mode}`)}
        </AppText>
        <AppText t={t} kind="secondary">
          {translate(`torConnection.modeSub.${mode}`)}
        </AppText>
      </View>
    </Pressable>
  );
}

/**
 * The dot fits the ring: 22 less two borders of 2 leaves 18, so a dot of 12 has 3 free on each
 * side.
 */
const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 56,
    paddingHorizontal: 16,
    paddingVertical: 10,
  },
  line: { borderBottomWidth: 1 },
  circle: {
    width: 22,
    height: 22,
    borderWidth: 2,
    borderRadius: 11,
    alignItems: "center",
    justifyContent: "center",
  },
  dot: { width: 12, height: 12, borderRadius: 6 },
  texts: { flex: 1, gap: 2 },
});
