/*
 * Puts a heading, and a hint if there is one, over a bordered card that holds the caller's rows.
 * `useLargeText` decides how the heading and the hint are laid out; the card is the same either
 * way.
 */
import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { useLargeText } from "./useLargeText";

interface SectionProps {
  t: ThemePalette;
  label: string;
  hint?: string;
  hintColor?: string;
  children: ReactNode;
}

export function Section({ t, label, hint, hintColor, children }: SectionProps) {
  // With large text the header loses its row direction, so the hint stands under the label, no
  // longer aligned to the right, and neither squeezes the other.
  const isLarge = useLargeText();
  return (
    <View style={styles.section}>
      <View style={[styles.header, !isLarge && styles.line]}>
        <AppText t={t} kind="label" role="heading" aria-level={2} style={styles.label}>
          {label}
        </AppText>
        {hint ? (
          <AppText t={t} kind="caption" color={hintColor} style={!isLarge && styles.hint}>
            {hint}
          </AppText>
        ) : null}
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

/** For sections within a `Page`, which has the same margins. */
export const PageSections = ({ children }: { children: ReactNode }) => (
  <View style={styles.inPage}>{children}</View>
);

/**
 * A section brings side margins of 16, and `inPage` takes 16 off: -16 + 16 = 0, so cards line up
 * with the page's other content. The two numbers must change together. The card's `overflow` cuts
 * the rows' backgrounds off at its round corners.
 */
const styles = StyleSheet.create({
  section: { marginHorizontal: 16, marginVertical: 10 },
  inPage: { marginHorizontal: -16 },
  header: { columnGap: 12, paddingHorizontal: 4, paddingBottom: 8 },
  line: { flexDirection: "row", justifyContent: "space-between", alignItems: "baseline" },
  label: { flexShrink: 1 },
  hint: { flexShrink: 1, textAlign: "right" },
  card: { borderWidth: 1, overflow: "hidden" },
});
