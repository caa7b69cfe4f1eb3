import { Children, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useLargeText } from "./useLargeText";

/** Equal buttons beside each other; under each other where the user's letters are large. */
export function ButtonRow({ children }: { children: ReactNode }) {
  const isLarge = useLargeText();
  return (
    <View style={[styles.buttons, !isLarge && styles.row]}>
      {Children.map(children, (button) => (
        <View style={!isLarge && styles.equal}>{button}</View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  buttons: { gap: 8 },
  row: { flexDirection: "row" },
  equal: { flex: 1 },
});
