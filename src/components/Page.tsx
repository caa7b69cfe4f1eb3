/*
 * Lays out a screen as a fixed bar with a scrolling area below it. `AboveKeyboard` holds both, so
 * the bar stays in place while the content moves.
 */
import type { ReactNode } from "react";
import { StyleSheet } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import type { ThemePalette } from "@/theme";
import { AboveKeyboard } from "./AboveKeyboard";
import { BackButton } from "./BackButton";
import { ScrollView } from "./lists";
import { TopBar } from "./TopBar";

interface PageProps {
  t: ThemePalette;
  title: string;
  /** Read out by screen readers for the way back. */
  backLabel?: string;
  onBack: () => void;
  children: ReactNode;
}

/**
 * Added to the inset at the bottom: with an inset of 34 the content ends 50 above the edge.
 */
const MARGIN = 16;

/** A screen with a title, a way back, and content that scrolls. */
export function Page({ t, title, backLabel, onBack, children }: PageProps) {
  const { bottom } = useSafeAreaInsets();
  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar t={t} title={title} left={<BackButton t={t} label={backLabel} onPress={onBack} />} />
      <ScrollView contentContainerStyle={[styles.content, { paddingBottom: bottom + MARGIN }]}>
        {children}
      </ScrollView>
    </AboveKeyboard>
  );
}

/**
 * `flexGrow` lets short content fill the height. The bottom padding set in `Page` replaces that
 * side of `padding`.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flexGrow: 1, gap: 16, padding: MARGIN },
});
