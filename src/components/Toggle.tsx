/*
 * Draws a row with its text on the left and a switch on the right. The switch keeps no state of
 * its own: a tap hands the opposite of `value` to `onChange`, and the knob moves only once the
 * caller passes the new value back. `disabled` changes the look of the whole row and also stops
 * the press.
 */
import type { ReactNode } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { TOUCH_SIZE } from "./metrics";
import { RowBody, rowStyles } from "./RowBody";

interface ToggleProps {
  t: ThemePalette;
  icon?: ReactNode;
  label: string;
  sub?: string;
  value: boolean;
  onChange: (value: boolean) => void;
  noBorder?: boolean;
  disabled?: boolean;
  testID?: string;
}

/** A line of a section that ends in a switch. Only the switch reacts to a tap. */
export function Toggle({
  t,
  icon,
  label,
  sub,
  value,
  onChange,
  noBorder = false,
  disabled = false,
  testID,
}: ToggleProps) {
  return (
    <View
      style={[
        rowStyles.row,
        !noBorder && [rowStyles.line, { borderBottomColor: t.divider }],
        disabled && rowStyles.disabled,
      ]}
    >
      <RowBody t={t} icon={icon} label={label} sub={sub} color={t.text} />
      <Pressable
        role="switch"
        aria-label={label}
        aria-checked={value}
        disabled={disabled}
        onPress={() => onChange(!value)}
        testID={testID}
        style={styles.touch}
      >
        <View
          style={[
            styles.track,
            { backgroundColor: value ? t.accent : t.surface3 },
            value ? styles.on : styles.off,
          ]}
        >
          <View style={[styles.knob, { backgroundColor: value ? t.accentInk : t.textDim }]} />
        </View>
      </Pressable>
    </View>
  );
}

/**
 * The touch area is 60 wide around a track of 48, which leaves 6 on each side; the margin of -6
 * takes that back, so the track itself ends at the row's edge. Inside the padding the track is 40
 * wide, so the knob of 20 travels 20.
 */
const styles = StyleSheet.create({
  touch: {
    minWidth: 60,
    height: TOUCH_SIZE,
    marginRight: -6,
    borderRadius: TOUCH_SIZE / 2,
    alignItems: "center",
    justifyContent: "center",
  },
  track: { width: 48, height: 28, borderRadius: 14, padding: 4, flexDirection: "row" },
  on: { justifyContent: "flex-end" },
  off: { justifyContent: "flex-start" },
  knob: { width: 20, height: 20, borderRadius: 10 },
});
