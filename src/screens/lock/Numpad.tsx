/*
 * Draws the digit keys and the delete key, and reports each press to its owner. It keeps no entry
 * and knows no PIN length, so limits are up to `onDigit` and `onDelete`. A low window only
 * tightens the space around the keys, not their size.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { ThemePalette } from "@/theme";
import { useLowWindow } from "./useLowWindow";

/**
 * In reading order, three to a row. The empty string fills the place left of 0, which keeps 0 in
 * the middle column; it renders no key.
 */
const KEYS = ["1", "2", "3", "4", "5", "6", "7", "8", "9", "", "0", "⌫"] as const;
const KEY_SIZE = 72;

interface NumpadProps {
  t: ThemePalette;
  onDigit: (digit: string) => void;
  onDelete: () => void;
}

export function Numpad({ t, onDigit, onDelete }: NumpadProps) {
  const { t: translate } = useTranslation();
  const isLow = useLowWindow();
  return (
    <View style={styles.pad}>
      {KEYS.map((key) => (
        <View key={key || "none"} style={[styles.place, isLow && styles.placeLow]}>
          {key ? (
            <Pressable
              role="button"
              aria-label={key === "⌫" ? translate("common.delete") : key}
              onPress={() => (key === "⌫" ? onDelete() : onDigit(key))}
              style={({ pressed }) => [
                styles.key,
                key !== "⌫" && { backgroundColor: t.surface },
                pressed && styles.pressed,
              ]}
            >
              {key === "⌫" ? (
                <Icon name="Backspace" size={26} color={t.textDim} />
              ) : (
                <AppText t={t} style={styles.digit}>
                  {key}
                </AppText>
              )}
            </Pressable>
          ) : null}
        </View>
      ))}
    </View>
  );
}

/**
 * The pad is 3 * (72 + 28) = 300 wide, so each third leaves about 14 on either side of a key. A
 * row is 88 high, or 80 in a low window.
 */
const styles = StyleSheet.create({
  pad: { flexDirection: "row", flexWrap: "wrap", alignSelf: "center", width: 3 * (KEY_SIZE + 28) },
  place: { width: "33.33%", alignItems: "center", paddingVertical: 8 },
  placeLow: { paddingVertical: 4 },
  key: {
    width: KEY_SIZE,
    height: KEY_SIZE,
    borderRadius: KEY_SIZE / 2,
    alignItems: "center",
    justifyContent: "center",
  },
  pressed: { opacity: 0.5 },
  digit: { fontSize: 28, lineHeight: 34 },
});
