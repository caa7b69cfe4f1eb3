import { Children, type ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { useLargeText } from "./useLargeText";

interface ButtonRowProps {
  gap?: number;
  children: ReactNode;
}

/** Equal buttons beside each other; where the user's letters are large, as many as their words leave room. */
export function ButtonRow({ gap = 8, children }: ButtonRowProps) {
  const isLarge = useLargeText();
  return (
    <View style={[styles.row, { gap }, isLarge && styles.lines]}>
      {Children.map(children, (button) => (
        <View style={isLarge ? styles.asWide : styles.equal}>{button}</View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  row: { flexDirection: "row" },
  lines: { flexWrap: "wrap" },
  equal: { flex: 1 },
  /** Its words stay whole: what has no room goes to the next line. */
  asWide: { flexGrow: 1, maxWidth: "100%" },
});
