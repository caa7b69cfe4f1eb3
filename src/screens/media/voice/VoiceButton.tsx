/*
 * Draws a round button whose content is a spinner while busy, otherwise the icon, otherwise a
 * square. Size, dimming and whether it can be pressed follow from the optional flags.
 */
import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";

interface VoiceButtonProps {
  /** A square without one. */
  icon?: IconName;
  /**
   * Only screen readers get this; the button shows no text.
   */
  label: string;
  color: string;
  ink: string;
  large?: boolean;
  disabled?: boolean;
  isBusy?: boolean;
  onPress: () => void;
}

/** One of the round controls under a recording. */
export function VoiceButton({ icon, label, color, ink, onPress, ...state }: VoiceButtonProps) {
  const { large = false, disabled = false, isBusy = false } = state;
  // Busy also blocks presses, so a second tap can't start the same work again.
  const isOff = disabled || isBusy;
  // Half of this is the corner radius: 84 gives 42, a full circle.
  const size = large ? 84 : 60;
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-busy={isBusy}
      disabled={isOff}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { width: size, height: size, borderRadius: size / 2, backgroundColor: color },
        (pressed || isOff) && styles.dimmed,
      ]}
    >
      {isBusy ? (
        <ActivityIndicator color={ink} />
      ) : icon ? (
        <Icon name={icon} size={large ? 34 : 24} color={ink} />
      ) : (
        <View style={[styles.square, { backgroundColor: ink }]} />
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { alignItems: "center", justifyContent: "center" },
  dimmed: { opacity: 0.7 },
  square: { width: 26, height: 26, borderRadius: 5 },
});
