/*
 * Draws a fixed square button that shows the word GIF, or a spinner in its place while
 * `isFetching` holds. It keeps no state of its own: the parent passes `isOpen`, which sets both
 * the accent colour and `aria-expanded`, and decides in `onPress` what a press does.
 */
import { ActivityIndicator, Pressable, StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { TOUCH_SIZE } from "@/components/metrics";
import type { ThemePalette } from "@/theme";

interface GifButtonProps {
  t: ThemePalette;
  label: string;
  /** The `GifPicker` below it. */
  isOpen: boolean;
  /** One that was chosen is on its way to this phone. */
  isFetching?: boolean;
  /**
   * Not implied by `isFetching`: a busy button still takes presses unless the parent sets this as
   * well.
   */
  disabled?: boolean;
  onPress: () => void;
}

export function GifButton({ t, label, isOpen, isFetching, disabled, onPress }: GifButtonProps) {
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-expanded={isOpen}
      aria-busy={isFetching}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && styles.pressed]}
    >
      {isFetching ? (
        <ActivityIndicator color={t.accent} />
      ) : (
        <AppText
          t={t}
          kind="label"
          maxFontSizeMultiplier={1.3} // the button stays as wide
          color={isOpen ? t.accent : t.text}
          style={styles.text}
        >
          GIF
        </AppText>
      )}
    </Pressable>
  );
}

/**
 * Width and height are both set, so the change from word to spinner moves nothing beside the
 * button.
 */
const styles = StyleSheet.create({
  button: { width: TOUCH_SIZE, height: TOUCH_SIZE, alignItems: "center", justifyContent: "center" },
  text: { fontSize: 13 },
  pressed: { opacity: 0.8 },
});
