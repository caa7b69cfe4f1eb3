/*
 * Draws the controls a deletion dialog is put together from: a row to tick, a bordered option with
 * an explanation, and a button in three looks. They keep no state of their own. What is picked,
 * disabled or dangerous comes in through props, and presses go straight back to the caller, while
 * the colours are read from the current theme.
 */
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Button, type ButtonProps } from "@/components/Button";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { TOUCH_SIZE } from "@/components/metrics";
import { useTheme } from "@/theme";

interface PickRowProps {
  /**
   * Decides what a screen reader announces and also the shape of the box: round for a radio,
   * square with soft corners for a checkbox.
   */
  role: "checkbox" | "radio";
  label: string;
  sub?: string;
  isPicked: boolean;
  /**
   * A disabled row can still be shown as picked, for instance for a choice that can't be undone
   * here.
   */
  disabled?: boolean;
  onPress?: () => void;
}

/** One profile to choose. */
export function PickRow({ role, label, sub, isPicked, disabled = false, onPress }: PickRowProps) {
  const { t } = useTheme();
  // Picked rows take the danger colour, since the border and the fill of the box both follow it.
  const color = isPicked ? t.danger : t.textDim;
  return (
    <Pressable
      role={role}
      aria-label={label}
      aria-checked={isPicked}
      aria-disabled={disabled}
      disabled={disabled}
      onPress={onPress}
      style={[styles.row, disabled && styles.disabled]}
    >
      <View
        style={[
          styles.box,
          role === "radio" && styles.round,
          { borderColor: color },
          isPicked && { backgroundColor: t.danger },
        ]}
      >
        {isPicked ? <Icon name="Check" size={14} strokeWidth={3} color="#ffffff" /> : null}
      </View>
      <View style={styles.texts}>
        <AppText t={t} numberOfLines={1}>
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

interface OptionBtnProps {
  label: string;
  sub: string;
  /**
   * Colours the border and the label, while the explanation below keeps its secondary look.
   */
  danger?: boolean;
  onPress: () => void;
}

/** A way to go on, with what it means. */
export function OptionBtn({ label, sub, danger = false, onPress }: OptionBtnProps) {
  const { t } = useTheme();
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [
        styles.option,
        { borderColor: danger ? t.danger : t.borderStrong, borderRadius: t.radius },
        pressed && { backgroundColor: t.surface2 },
      ]}
    >
      <AppText t={t} kind="strong" color={danger ? t.danger : t.text}>
        {label}
      </AppText>
      <AppText t={t} kind="secondary">
        {sub}
      </AppText>
    </Pressable>
  );
}

/**
 * The theme is left out of the props because the button reads it itself.
 */
interface ModalBtnProps extends Omit<ButtonProps, "t"> {
  /** "danger" carries the deletion forward. */
  look: "danger" | "dangerOutline" | "plain";
}

/**
 * `look` is taken out of the props before they are passed on, as its three words mean nothing to
 * the buttons underneath.
 */
export function ModalBtn({ look, ...props }: ModalBtnProps) {
  const { t } = useTheme();
  if (look === "plain") return <GhostButton t={t} {...props} />;
  if (look === "danger") {
    return <Button t={t} {...props} ink="#ffffff" look={{ backgroundColor: t.danger }} />;
  }
  // Ink and look stand after the spread props, so a caller can't override the colours that mark a
  // deletion.
  return <Button t={t} {...props} ink={t.danger} look={{ borderColor: t.danger }} />;
}

/**
 * A radius of 11 is half of the 22 the box measures, which makes it a circle.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", alignItems: "center", gap: 12, minHeight: TOUCH_SIZE },
  disabled: { opacity: 0.6 },
  box: {
    width: 22,
    height: 22,
    borderRadius: 6,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
  round: { borderRadius: 11 },
  texts: { flex: 1 },
  option: { gap: 4, padding: 14, borderWidth: 1 },
});
