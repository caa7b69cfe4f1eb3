import type { ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useHasClosed } from "./closings";

/** What windows and pages lie over. For a moment after one has closed, it takes no touch. */
export function BelowWindows({ children }: { children: ReactNode }) {
  const hasClosed = useHasClosed();
  return (
    <View collapsable={false} style={[styles.all, hasClosed && styles.untouchable]}>
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  untouchable: { pointerEvents: "none" },
});
