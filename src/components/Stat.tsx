import { StyleSheet, Text, View } from "react-native";
import type { ThemePalette } from "@/theme";

interface StatProps {
  t: ThemePalette;
  label: string;
  val: string | number;
}

/** A small tile with one figure. */
export function Stat({ t, label, val }: StatProps) {
  return (
    <View style={[styles.tile, { backgroundColor: t.surface2, borderRadius: t.radiusS }]}>
      <Text style={[styles.label, { color: t.textDim, fontFamily: t.fontMono }]}>
        {label.toUpperCase()}
      </Text>
      <Text style={[styles.value, { color: t.text, fontFamily: t.fontDisplay }]}>{val}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  tile: { flexGrow: 1, flexShrink: 1, minWidth: 88, padding: 12, gap: 4 },
  label: { fontSize: 10, letterSpacing: 1 },
  value: { fontSize: 18 },
});
