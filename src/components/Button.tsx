import { Pressable, type StyleProp, StyleSheet, Text, type ViewStyle } from "react-native";
import { FONTS, type ThemePalette } from "@/theme";

export interface ButtonProps {
  t: ThemePalette;
  label: string;
  onPress: () => void;
  disabled?: boolean;
  /** Stretches to the width of its container. */
  full?: boolean;
  style?: StyleProp<ViewStyle>;
}

interface ButtonColours {
  ink: string;
  look: ViewStyle;
}

/** What the filled and the outlined button have in common. */
export function Button({
  t,
  label,
  onPress,
  disabled = false,
  full = true,
  style,
  ink,
  look,
}: ButtonProps & ButtonColours) {
  return (
    <Pressable
      role="button"
      aria-label={label}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        { borderRadius: t.radius, alignSelf: full ? "stretch" : "flex-start" },
        look,
        pressed && styles.pressed,
        disabled && styles.disabled,
        style,
      ]}
    >
      <Text style={[styles.label, { color: ink }]}>{label}</Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    minHeight: 50,
    paddingHorizontal: 20,
    paddingVertical: 12,
    alignItems: "center",
    justifyContent: "center",
  },
  pressed: { opacity: 0.85 },
  disabled: { opacity: 0.5 },
  label: { fontFamily: FONTS.semiBold, fontSize: 16, textAlign: "center" },
});
