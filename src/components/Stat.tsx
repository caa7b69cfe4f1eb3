/*
 * Draws a label over its figure in a tile that shares a row with others.
 */
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";

interface StatProps {
  t: ThemePalette;
  label: string;
  val: string | number;
}

/** A small tile with one figure. */
export function Stat({ t, label, val }: StatProps) {
  // The figure only borrows the look of a heading: `role="none"` keeps screen readers from listing
  // it as one.
  return (
    <View style={[styles.tile, { backgroundColor: t.surface2, borderRadius: t.radiusS }]}>
      <AppText t={t} kind="label">
        {label}
      </AppText>
      <AppText t={t} kind="heading" role="none">
        {val}
      </AppText>
    </View>
  );
}

/**
 * Tiles grow and shrink with their row, but not below 88.
 */
const styles = StyleSheet.create({
  tile: { flexGrow: 1, flexShrink: 1, minWidth: 88, padding: 12, gap: 4 },
});
