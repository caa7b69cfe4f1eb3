/*
 * A bordered surface in the theme's colours that stacks its children with a gap of 8.
 */
import type { ReactNode } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import type { ThemePalette } from "@/theme";

interface CardProps {
  t: ThemePalette;
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Holds together what belongs together. */
export function Card({ t, style, children }: CardProps) {
  // The caller's style comes after this one in the list, so it can override colours and radius.
  const look = { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radius };
  return <View style={[styles.card, look, style]}>{children}</View>;
}

const styles = StyleSheet.create({ card: { gap: 8, padding: 16, borderWidth: 1 } });
