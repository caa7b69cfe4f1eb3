import { ActivityIndicator, type StyleProp, StyleSheet, type ViewStyle } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { EarlyTap } from "./EarlyTap";
import { MessageButton } from "./MessageButton";
import { CONTROL_HEIGHT } from "./metrics";
import { useOnePress } from "./useOnePress";

export interface ButtonProps {
  t: ThemePalette;
  label: string;
  /** Read out by screen readers in place of the label. */
  "aria-label"?: string;
  onPress: () => void;
  /** As a function, it is asked again at the tap, by which letters may have come that aren't drawn yet. */
  disabled?: boolean | (() => boolean);
  /** Shows a spinner in place of the label, and can't be pressed. */
  busy?: boolean;
  /** Stretches to the width of its container. */
  full?: boolean;
  style?: StyleProp<ViewStyle>;
}

interface ButtonColours {
  ink: string;
  look: Pick<ViewStyle, "backgroundColor" | "borderColor">;
}

/** What all large buttons have in common. */
export function Button({
  t,
  label,
  "aria-label": spoken = label,
  onPress,
  disabled = false,
  busy = false,
  full = true,
  style,
  ink,
  look,
}: ButtonProps & ButtonColours) {
  const pressOnce = useOnePress();
  const press = () => pressOnce(onPress);
  const isDisabled = typeof disabled === "function" ? disabled() : disabled;
  return (
    <MessageButton
      aria-label={spoken}
      aria-busy={busy}
      disabled={isDisabled || busy}
      onPress={press}
      style={({ pressed }) => [
        styles.button,
        full && styles.full,
        { borderRadius: t.radius, alignSelf: full ? "stretch" : "flex-start" },
        look,
        pressed && styles.pressed,
        isDisabled && styles.disabled,
        style,
      ]}
    >
      {busy ? (
        <ActivityIndicator color={ink} />
      ) : (
        <AppText t={t} kind="strong" color={ink} style={styles.label}>
          {label}
        </AppText>
      )}
      {typeof disabled === "function" ? (
        <EarlyTap isHeld={isDisabled && !busy} isReady={() => !disabled()} onPress={press} />
      ) : null}
    </MessageButton>
  );
}

const styles = StyleSheet.create({
  button: {
    minHeight: CONTROL_HEIGHT,
    paddingHorizontal: 20,
    paddingVertical: 11,
    borderWidth: 1, // of a filled one it can't be seen
    borderColor: "transparent",
    alignItems: "center",
    justifyContent: "center",
  },
  full: { paddingHorizontal: 10 }, // its text is centred, and long words need the room
  pressed: { opacity: 0.85 },
  disabled: { opacity: 0.5 },
  label: { textAlign: "center" },
});
