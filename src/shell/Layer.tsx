import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { ShownContext } from "@/components/shown";

interface LayerProps {
  isShown: boolean;
  /** Still to be seen while another one slides over it. */
  isVisible?: boolean;
  children: ReactNode;
}

/** Keeps what is in it as it is while it is out of sight, also for screen readers. */
export function Layer({ isShown, isVisible = isShown, children }: LayerProps) {
  return (
    <View
      aria-hidden={!isShown}
      importantForAccessibility={isShown ? "auto" : "no-hide-descendants"}
      style={[StyleSheet.absoluteFill, !isVisible && styles.hidden]}
    >
      <ShownContext value={isShown}>{children}</ShownContext>
    </View>
  );
}

const styles = StyleSheet.create({ hidden: { display: "none" } });
