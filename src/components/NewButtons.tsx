import type { ReactNode } from "react";
import { type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { useSettled } from "./useSettled";

interface NewButtonsProps {
  style?: StyleProp<ViewStyle>;
  children: ReactNode;
}

/** Of one step, in the place of those that led to it. What changes in place keys them by the step. */
export function NewButtons({ style, children }: NewButtonsProps) {
  const isSettled = useSettled();
  return (
    <View collapsable={false} style={[styles.buttons, style, !isSettled && styles.untouchable]}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  buttons: { gap: 14 },
  untouchable: { pointerEvents: "none" },
});
