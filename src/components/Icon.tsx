import { type ComponentType, memo } from "react";
import { StyleSheet } from "react-native";
import { ICONS, type IconName } from "./icons";

interface IconProps {
  name: IconName;
  color: string;
  size?: number;
  strokeWidth?: number;
}

/** A line icon. It says nothing to a screen reader: the control around it has the label. */
export const Icon = memo(function Icon({ name, color, size = 22, strokeWidth = 1.8 }: IconProps) {
  const Drawing: ComponentType<Omit<IconProps, "name"> & { style: object }> = ICONS[name];
  return <Drawing color={color} size={size} strokeWidth={strokeWidth} style={styles.icon} />;
});

/** Browsers would squeeze it beside a long text. */
const styles = StyleSheet.create({ icon: { flexShrink: 0 } });
