/*
 * Draws a line from `RowBody` and whatever trails it. With `onPress` it is a button that shows
 * when it is pressed, without it a plain view that takes no touches of its own.
 */
import type { ReactNode } from "react";
import { Pressable, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { Icon } from "./Icon";
import { RowBody, rowStyles } from "./RowBody";

interface RowProps {
  t: ThemePalette;
  icon?: ReactNode;
  label: string;
  sub?: string;
  /** Read out by screen readers in place of both texts. */
  "aria-label"?: string;
  onPress?: () => void;
  trailing?: ReactNode;
  danger?: boolean;
  accent?: boolean;
  noBorder?: boolean;
  testID?: string;
}

/** One line of a section. */
export function Row({
  t,
  icon,
  label,
  sub,
  "aria-label": spoken,
  onPress,
  trailing,
  danger = false,
  accent = false,
  noBorder = false,
  testID,
}: RowProps) {
  const look = [rowStyles.row, !noBorder && [rowStyles.line, { borderBottomColor: t.divider }]];
  // Danger wins where both flags are set.
  const color = danger ? t.danger : accent ? t.accent : t.text;
  const body = <RowBody t={t} icon={icon} label={label} sub={sub} color={color} />;
  if (!onPress) {
    return (
      <View style={look}>
        {body}
        {trailing}
      </View>
    );
  }
  // The chevron stands in only for a `trailing` that is null or undefined. Passing `false` gets
  // past `??` and draws nothing, which is how a pressable row goes without one.
  return (
    <Pressable
      role="button"
      aria-label={spoken}
      onPress={onPress}
      testID={testID}
      android_ripple={{ color: t.surface2 }}
      style={({ pressed }) => [look, pressed && { backgroundColor: t.surface2 }]}
    >
      {body}
      {trailing ?? <Icon name="ChevronRight" size={18} color={t.textFaint} />}
    </Pressable>
  );
}
