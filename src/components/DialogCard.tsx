/*
 * A bordered card, at most 360 wide, whose children lie in a scroll view.
 */
import type { ReactNode } from "react";
import { StyleSheet } from "react-native";
import type { ThemePalette } from "@/theme";
import { ScrollView } from "./lists";

/** A dialog with a field. It scrolls where the keyboard leaves too little room. */
export function DialogCard({ t, children }: { t: ThemePalette; children: ReactNode }) {
  return (
    <ScrollView
      alwaysBounceVertical={false}
      style={[
        styles.card,
        { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radiusL },
      ]}
      contentContainerStyle={styles.content}
    >
      {children}
    </ScrollView>
  );
}

/**
 * Without growth the card is only as high as its content, and shrinking lets it scroll when room
 * is short. The padding belongs to the content, so it scrolls along while the border stays.
 */
const styles = StyleSheet.create({
  card: { flexGrow: 0, flexShrink: 1, width: "100%", maxWidth: 360, borderWidth: 1 },
  content: { gap: 14, padding: 20 },
});
