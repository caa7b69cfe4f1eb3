/*
 * Draws a ring in the accent with a dot in it while selected, else an empty faint ring. It handles
 * no presses: the row around it does.
 */
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";

/** Of one choice among several. */
export function RadioMark({ t, isSelected }: { t: ThemePalette; isSelected: boolean }) {
  return (
    <View style={[styles.ring, { borderColor: isSelected ? t.accent : t.textFaint }]}>
      {isSelected ? <View style={[styles.dot, { backgroundColor: t.accent }]} /> : null}
    </View>
  );
}

/**
 * Radii of half the side make both circles: 22 / 2 = 11 and 12 / 2 = 6.
 */
const styles = StyleSheet.create({
  ring: {
    width: 22,
    height: 22,
    borderWidth: 2,
    borderRadius: 11,
    alignItems: "center",
    justifyContent: "center",
  },
  dot: { width: 12, height: 12, borderRadius: 6 },
});
