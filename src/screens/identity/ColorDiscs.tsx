/*
 * Draws colours as round discs in centred rows, of which one can be chosen like a radio button. It
 * keeps no choice itself: a press reports the colour through `onChoose`, and the ring and the mark
 * follow when the parent passes it back as `chosen`.
 */
import type { ReactNode } from "react";
import { Pressable, StyleSheet, View } from "react-native";
import { TOUCH_SIZE } from "@/components/metrics";
import { useTheme } from "@/theme";

interface ColorDiscsProps {
  /**
   * Each serves as a key and is compared with `chosen` as text, so they have to be distinct and
   * written the same way.
   */
  colors: readonly string[];
  perRow: number;
  size: number;
  ring: number;
  /** One that isn't among them marks none. */
  chosen: string;
  onChoose: (color: string) => void;
  labelOf: (color: string) => string;
  /** Stands in the middle of the chosen one. */
  mark: ReactNode;
}

const SPACE = 16;

export function ColorDiscs(props: ColorDiscsProps) {
  const { colors, perRow, size, ring, chosen, onChoose, labelOf, mark } = props;
  const { t } = useTheme();
  // The area to press is larger than the disc and never below `TOUCH_SIZE`, however small the
  // disc.
  const touch = Math.max(size + SPACE, TOUCH_SIZE);
  // Rounded down so that a full row fits: six to a row get 16% each, 96% together. Rounded up to
  // 17% they would need 102%, and the sixth would wrap.
  const width = `${Math.floor(100 / perRow)}%` as const; // closer together on a small phone
  return (
    <View role="radiogroup" style={[styles.discs, { maxWidth: perRow * touch }]}>
      {colors.map((color) => (
        <Pressable
          key={color}
          role="radio"
          aria-checked={color === chosen}
          aria-label={labelOf(color)}
          onPress={() => onChoose(color)}
          style={[styles.centred, { width, height: touch }]}
        >
          <View
            style={[
              styles.centred,
              { width: size, height: size, borderRadius: size / 2, backgroundColor: color },
              color === chosen && { borderWidth: ring, borderColor: t.text },
            ]}
          >
            {color === chosen ? mark : null}
          </View>
        </Pressable>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  discs: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignSelf: "center",
    width: "100%",
    justifyContent: "center",
  },
  centred: { alignItems: "center", justifyContent: "center" },
});
