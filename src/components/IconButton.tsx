/*
 * Draws an icon in a circle of `TOUCH_SIZE`, on top of `MessageButton`. From there it gets its
 * role and, inside a message, the long press of that message. The label sits on the button, as the
 * icon itself is silent.
 */
import { StyleSheet } from "react-native";
import type { ThemePalette } from "@/theme";
import { Icon } from "./Icon";
import type { IconName } from "./icons";
import { MessageButton } from "./MessageButton";
import { TOUCH_SIZE } from "./metrics";

interface IconButtonProps {
  t: ThemePalette;
  icon: IconName;
  /** Read out by screen readers. */
  label: string;
  onPress: () => void;
  color?: string;
  /**
   * Of the icon alone: the area that takes the finger stays the same.
   */
  size?: number;
  disabled?: boolean;
}

/** The round control of title bars and composers. */
export function IconButton({
  t,
  icon,
  label,
  onPress,
  color = t.text,
  size = 22,
  disabled,
}: IconButtonProps) {
  return (
    <MessageButton
      aria-label={label}
      disabled={disabled}
      onPress={onPress}
      android_ripple={{ color: t.surface2, borderless: true }}
      style={({ pressed }) => [
        styles.button,
        pressed && { backgroundColor: t.surface2 },
        disabled && styles.disabled,
      ]}
    >
      <Icon name={icon} size={size} color={color} />
    </MessageButton>
  );
}

/**
 * Half the side as radius makes the square a circle, which the pressed background fills.
 */
const styles = StyleSheet.create({
  button: {
    width: TOUCH_SIZE,
    height: TOUCH_SIZE,
    borderRadius: TOUCH_SIZE / 2,
    alignItems: "center",
    justifyContent: "center",
  },
  disabled: { opacity: 0.5 },
});
