import { ActivityIndicator, Pressable, StyleSheet, View } from "react-native";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { TOUCH_SIZE } from "@/components/metrics";
import type { ThemePalette } from "@/theme";

/** Seven of these buttons fit beside each other on a small phone. */
const DISC = 40;

interface RoundButtonProps {
  t: ThemePalette;
  icon: IconName;
  /** Read out by screen readers. */
  label: string;
  onPress: () => void;
  /** Of a tool: whether it is in use. */
  isActive?: boolean;
  /** Filled with the accent colour, as a tool in use is. */
  isMain?: boolean;
  disabled?: boolean;
  /** Can't be pressed either, and shows that it takes a moment. */
  isBusy?: boolean;
}

/** A tool on the black ground of an editor, the same in both palettes. */
export function RoundButton({ t, icon, label, onPress, ...state }: RoundButtonProps) {
  const { isActive, isMain, disabled, isBusy } = state;
  const isFilled = isActive || isMain;
  const ink = isFilled ? t.accentInk : "#ffffff";
  return (
    <Pressable
      role="button"
      aria-label={label}
      aria-pressed={isActive}
      aria-busy={isBusy}
      disabled={disabled || isBusy}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && styles.pressed, isBusy && styles.busy]}
    >
      <View
        style={[styles.disc, { backgroundColor: isFilled ? t.accent : "rgba(255,255,255,0.14)" }]}
      >
        {isBusy ? <ActivityIndicator color={ink} /> : <Icon name={icon} size={20} color={ink} />}
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: TOUCH_SIZE,
    height: TOUCH_SIZE,
    alignItems: "center",
    justifyContent: "center",
  },
  disc: {
    width: DISC,
    height: DISC,
    borderRadius: DISC / 2,
    alignItems: "center",
    justifyContent: "center",
  },
  pressed: { opacity: 0.8 },
  busy: { opacity: 0.6 },
});
