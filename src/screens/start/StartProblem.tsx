/*
 * Fills the screen with the brand mark, a title and a piece of advice when the app's start ends in
 * any state but "ready". The words are written here in English rather than fetched from the
 * translations, so it needs no translation hook. Colours and fonts still come from the theme.
 */
import { StyleSheet, Text, View } from "react-native";
import { OrvelMark } from "@/components/OrvelMark";
import type { StartState } from "@/runtime/boot";
import { useTheme } from "@/theme";

/**
 * The type demands an entry for each state except "ready", so a new StartState won't compile until
 * it has its words here. That is also why the lookup below needs no fallback.
 */
const TEXTS: Record<Exclude<StartState, "ready">, { title: string; text: string }> = {
  elsewhere: {
    title: "Corvane is open in another tab",
    text: "Close the other tab, then reload this page.",
  },
  locked: {
    title: "Storage locked",
    text: "The stored key doesn't open this phone's messages.",
  },
  failed: {
    title: "Corvane can't start here",
    text: "This browser lacks something that the app needs.",
  },
};

/** Shown in place of the app while it can't start. */
export function StartProblem({ state }: { state: Exclude<StartState, "ready"> }) {
  const { t } = useTheme();
  const { title, text } = TEXTS[state];
  return (
    <View style={styles.page}>
      <OrvelMark t={t} size={56} />
      <Text role="heading" style={[styles.title, { color: t.text, fontFamily: t.fontDisplay }]}>
        {title}
      </Text>
      <Text style={[styles.text, { color: t.textDim, fontFamily: t.font }]}>{text}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, alignItems: "center", justifyContent: "center", gap: 16, padding: 32 },
  title: { fontSize: 20, textAlign: "center" },
  text: { fontSize: 15, lineHeight: 22, textAlign: "center" },
});
