/*
 * Lays out words with their numbers for two people to compare by ear. The numbers are given before
 * the list is cut in two, so the second column goes on counting where the first one stops. With
 * large text the same columns stand one below the other, which keeps the reading order.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { FieldLabel } from "@/components/FieldLabel";
import { useLargeText } from "@/components/useLargeText";
import type { ThemePalette } from "@/theme";
import { twoDigits } from "@/utils/twoDigits";

/**
 * Length of the first column; the second takes all the rest. Eight words stand as 1 to 4 and 5 to
 * 8, while nine would make the second column one longer.
 */
const ROWS = 4;

interface SafetyWordsProps {
  t: ThemePalette;
  words: readonly string[];
  /** Whose they are, and where the other one finds the same. */
  note: string;
}

/** In two columns where they fit, numbered, to be read out in order. */
export function SafetyWords({ t, words, note }: SafetyWordsProps) {
  const { t: translate } = useTranslation();
  const isLarge = useLargeText();
  // The number also serves as the React key of its cell, because a word may occur twice in a list
  // and a position can't.
  const numbered = words.map((word, index) => ({
    word,
    number: twoDigits(index + 1),
  }));
  return (
    <View style={styles.words}>
      <FieldLabel t={t} text={translate("verify.orWords")} />
      <View style={[styles.columns, !isLarge && styles.row]}>
        {[numbered.slice(0, ROWS), numbered.slice(ROWS)].map((column) => (
          <View key={column[0]?.number} style={[styles.column, !isLarge && styles.half]}>
            {column.map(({ number, word }) => (
              <View
                key={number}
                style={[styles.cell, { backgroundColor: t.surface, borderRadius: t.radiusS }]}
              >
                <AppText t={t} kind="mono" color={t.textDim}>
                  {number}
                </AppText>
                <AppText t={t} kind="mono">
                  {word}
                </AppText>
              </View>
            ))}
          </View>
        ))}
      </View>
      <AppText t={t} kind="secondary">
        {note}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  words: { gap: 8 },
  columns: { gap: 8 },
  row: { flexDirection: "row" },
  column: { gap: 8 },
  half: { flex: 1 },
  cell: { flexDirection: "row", gap: 10, paddingHorizontal: 12, paddingVertical: 10 },
});
