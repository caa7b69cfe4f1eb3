/*
 * Draws one choice as a pressable line: a `RadioMark`, a label and, if given, a second text. It
 * keeps no state of its own: a press only calls `onPress`, and the mark moves once the caller
 * passes a new `isSelected`.
 */
import { Pressable, StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { RadioMark } from "./RadioMark";

interface RadioRowProps {
  t: ThemePalette;
  label: string;
  sub?: string;
  isSelected: boolean;
  /** The accent lies over the whole row once it is chosen. */
  isTinted?: boolean;
  noBorder?: boolean;
  onPress: () => void;
}

/** One choice among several. */
export function RadioRow(props: RadioRowProps) {
  const { t, label, sub, isSelected, isTinted = false, noBorder = false, onPress } = props;
  // Later styles win, so a chosen row with a tint keeps it while pressed. The tint appends two hex
  // digits of opacity to the accent, 1f = 31 of 255 or about 12 %, which needs an accent written
  // as # and six digits.
  return (
    <Pressable
      role="radio"
      aria-checked={isSelected}
      onPress={onPress}
      style={({ pressed }) => [
        styles.row,
        !noBorder && [styles.line, { borderBottomColor: t.divider }],
        pressed && { backgroundColor: t.surface2 },
        isSelected && isTinted && { backgroundColor: `${t.accent}1f` },
      ]}
    >
      <RadioMark t={t} isSelected={isSelected} />
      <View style={styles.texts}>
        <AppText t={t} kind={isSelected ? "strong" : "body"}>
          {label}
        </AppText>
        {sub ? (
          <AppText t={t} kind="secondary">
            {sub}
          </AppText>
        ) : null}
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 60,
    paddingHorizontal: 16,
    paddingVertical: 10,
  },
  line: { borderBottomWidth: 1 },
  texts: { flex: 1, gap: 2 },
});
