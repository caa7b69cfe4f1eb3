/*
 * Draws colours as a radio group whose choice belongs to the caller: a press only reports the
 * colour, and the ring moves once `selected` comes back changed.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { TOUCH_SIZE } from "@/components/metrics";
import { colourKey } from "@/i18n/colourKey";
import type { ThemePalette } from "@/theme";

interface ColourRowProps {
  t: ThemePalette;
  /**
   * Each colour is also the key of its cell, so none may occur twice.
   */
  colours: readonly string[];
  /**
   * Compared as text: "#FFFFFF" would not match "#ffffff", and no colour would be ringed.
   */
  selected: string;
  onSelect: (colour: string) => void;
}

export function ColourRow({ t, colours, selected, onSelect }: ColourRowProps) {
  const { t: translate } = useTranslation();
  return (
    <View role="radiogroup" style={styles.row}>
      {colours.map((colour) => {
        // Changes only the colour of the ring. An unselected one keeps a transparent border, so
        // nothing shifts.
        const isSelected = colour === selected;
        return (
          <Pressable
            key={colour}
            role="radio"
            aria-label={translate(colourKey(colour))}
            aria-checked={isSelected}
            onPress={() => onSelect(colour)}
            style={styles.cell}
          >
            <View style={[styles.ring, { borderColor: isSelected ? t.accent : "transparent" }]}>
              <View style={[styles.colour, { backgroundColor: colour }]} />
            </View>
          </Pressable>
        );
      })}
    </View>
  );
}

/**
 * The ring's border leaves 32 - 2 * 2 = 28 inside, so a gap of 2 remains around the circle of 24.
 */
const styles = StyleSheet.create({
  row: { flexDirection: "row", paddingHorizontal: 8 },
  cell: { flex: 1, height: TOUCH_SIZE, alignItems: "center", justifyContent: "center" },
  ring: {
    width: 32,
    height: 32,
    borderRadius: 16,
    borderWidth: 2,
    alignItems: "center",
    justifyContent: "center",
  },
  colour: {
    width: 24,
    height: 24,
    borderRadius: 12,
    borderWidth: 1,
    borderColor: "rgba(128,128,128,0.7)", // white on white, and black on black
  },
});
