/*
 * Draws a group of radio buttons as one bordered strip and fills the chosen part with the accent.
 * The choice is the caller's state: a press hands the part's value to `onChange`, and the mark
 * moves when `value` comes back changed.
 */
import { Pressable, StyleSheet, View } from "react-native";
import { FONTS, type ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { TOUCH_SIZE } from "./metrics";
import { useLargeText } from "./useLargeText";

/**
 * `Value` is drawn from the choices, so `onChange` gets one of their exact strings, while the
 * chosen `value` may be any string.
 */
interface SegmentsProps<Value extends string> {
  t: ThemePalette;
  /** Read out by screen readers. */
  label: string;
  choices: readonly { value: Value; label: string }[];
  /** None is marked when it isn't among them. */
  value: string;
  /**
   * Is called for a press on the part already chosen, too.
   */
  onChange: (value: Value) => void;
}

/** One of a few short words, side by side as far as they have room. */
export function Segments<Value extends string>(props: SegmentsProps<Value>) {
  const { t, label, choices, value: chosen, onChange } = props;
  const isLarge = useLargeText();
  // Normally all parts get the same width, whatever their words. With large text each starts from
  // the width of its own word, moves to the next line when the strip is full, and grows to fill
  // what is left there.
  return (
    <View
      role="radiogroup"
      aria-label={label}
      style={[styles.parts, { borderColor: t.borderStrong, borderRadius: t.radiusS }]}
    >
      {choices.map(({ value, label: text }) => (
        <Pressable
          key={value}
          role="radio"
          aria-checked={value === chosen}
          aria-label={text}
          onPress={() => onChange(value)}
          style={[
            styles.part,
            isLarge ? styles.asWide : styles.equal,
            value === chosen && { backgroundColor: t.accent },
          ]}
        >
          <AppText
            t={t}
            kind="label"
            numberOfLines={2}
            color={value === chosen ? t.accentInk : t.textDim}
            style={[styles.text, value === chosen && styles.chosen]}
          >
            {text}
          </AppText>
        </Pressable>
      ))}
    </View>
  );
}

/**
 * `overflow` keeps the chosen part's fill within the strip's round corners. `maxWidth` holds a
 * very long word to the strip's width, where its text can break into a second line.
 */
const styles = StyleSheet.create({
  parts: { flexDirection: "row", flexWrap: "wrap", borderWidth: 1, overflow: "hidden" },
  equal: { flex: 1 },
  asWide: { flexGrow: 1, maxWidth: "100%" },
  part: {
    minHeight: TOUCH_SIZE,
    paddingHorizontal: 4,
    alignItems: "center",
    justifyContent: "center",
  },
  text: { textAlign: "center" },
  chosen: { fontFamily: FONTS.monoMedium },
});
