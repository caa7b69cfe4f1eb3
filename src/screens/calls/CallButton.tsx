import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { useLargeText } from "@/components/useLargeText";
import type { ThemePalette } from "@/theme";

interface CallButtonProps {
  t: ThemePalette;
  icon: IconName;
  label: string;
  /** Read out by screen readers in place of the label. */
  description?: string;
  onPress: () => void;
  /** Without one, only its edge is drawn. */
  color?: string;
  size?: number;
  isSelected?: boolean;
  /** A handset that is put down. */
  isHangup?: boolean;
}

const BUTTON_SIZE = 54;
/** Lets a picture through. */
const GLASS = "rgba(255,255,255,0.1)";

/** The round control of call screens. */
export function CallButton(props: CallButtonProps) {
  const { t, icon, label, description = label, onPress, color, size = BUTTON_SIZE } = props;
  const { isSelected, isHangup = false } = props;
  const isLarge = useLargeText();
  const look = color
    ? { backgroundColor: color }
    : [
        styles.outlined,
        { borderColor: t.borderStrong, backgroundColor: t.dark ? GLASS : t.surface },
      ];
  return (
    <Pressable
      role="button"
      aria-label={description}
      aria-selected={isSelected}
      onPress={onPress}
      style={({ pressed }) => [styles.button, isLarge && styles.third, pressed && styles.pressed]}
    >
      <View style={styles.place}>
        <View style={[styles.disc, look, { width: size, height: size, borderRadius: size / 2 }]}>
          <View style={isHangup && styles.hangup}>
            <Icon name={icon} size={size * 0.42} color={color ? t.bg : t.text} />
          </View>
        </View>
      </View>
      <AppText
        t={t}
        kind="label"
        color={t.text}
        numberOfLines={2}
        maxFontSizeMultiplier={isLarge ? 1.5 : 1} // or its words would be broken
        style={styles.label}
      >
        {label}
      </AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { flex: 1, maxWidth: 110, alignItems: "center", gap: 4 },
  /** Of a row, which goes on below: its words have room then. */
  third: { flexBasis: "30%" },
  pressed: { opacity: 0.7 },
  /** Buttons of all sizes stand on one line, and so do their labels. */
  place: { height: 70, justifyContent: "center" },
  disc: { alignItems: "center", justifyContent: "center" },
  outlined: { borderWidth: 1 },
  hangup: { transform: [{ rotate: "135deg" }] },
  label: { fontSize: 10, lineHeight: 13, letterSpacing: 0.3, textAlign: "center" },
});
