import type { ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import type { ThemePalette } from "@/theme";

interface SectionProps {
  t: ThemePalette;
  label: string;
  hint?: string;
  children: ReactNode;
}

export function Section({ t, label, hint, children }: SectionProps) {
  const small = { color: t.textDim, fontFamily: t.fontMono };
  return (
    <View style={styles.section}>
      <View style={styles.header}>
        <Text role="heading" aria-level={2} style={[styles.label, small]}>
          {label.toUpperCase()}
        </Text>
        {hint ? <Text style={[styles.hint, small]}>{hint}</Text> : null}
      </View>
      <View
        style={[
          styles.card,
          { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radius },
        ]}
      >
        {children}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  section: { marginHorizontal: 16, marginVertical: 10 },
  header: {
    flexDirection: "row",
    justifyContent: "space-between",
    alignItems: "baseline",
    gap: 12,
    paddingHorizontal: 4,
    paddingBottom: 8,
  },
  label: { flexShrink: 1, fontSize: 11, letterSpacing: 1.2 },
  hint: { flexShrink: 1, fontSize: 11, textAlign: "right" },
  card: { borderWidth: 1, overflow: "hidden" },
});
