/*
 * Shows the panic gestures as a group of radio cards and reports the pressed one through onChoose.
 * It keeps no choice of its own: the chosen card follows from value, so the parent has to pass the
 * new one back. The cards stand side by side in equal widths, or below each other in large text.
 */
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import { useLargeText } from "@/components/useLargeText";
import type { PANIC_GESTURES, PanicGesture } from "@/store/lock/panicConfig";
import { useTheme } from "@/theme";

/**
 * Taken from the list in the store, so that a card for an unknown gesture doesn't compile.
 */
type Choice = (typeof PANIC_GESTURES)[number];

/**
 * The order here is the order on screen. text is the stem of the translation keys: "tripleTap"
 * gives panic.tripleTapLabel and panic.tripleTapDesc, while the stored value is "tap".
 */
const CARDS: readonly { value: Choice; icon: IconName; text: string }[] = [
  { value: "shake", icon: "Zap", text: "shake" },
  { value: "tap", icon: "Shield", text: "tripleTap" },
  { value: "hold", icon: "Timer", text: "hold" },
];

interface GestureCardsProps {
  value: PanicGesture;
  onChoose: (gesture: Choice) => void;
}

export function GestureCards({ value, onChoose }: GestureCardsProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const isLarge = useLargeText();
  return (
    <View role="radiogroup" style={[styles.cards, !isLarge && styles.line]}>
      {CARDS.map((card) => {
        // With the gesture "off" no card matches, and none is shown as chosen.
        const isChosen = card.value === value;
        const label = translate(`panic.${card.text}Label`);
        return (
          <Pressable
            key={card.value}
            role="radio"
            aria-checked={isChosen}
            aria-label={translate("panic.chooseGestureA11y", { gesture: label })}
            onPress={() => onChoose(card.value)}
            style={[
              styles.card,
              !isLarge && styles.equal,
              { borderRadius: t.radius, borderColor: isChosen ? t.accent : t.border },
              { backgroundColor: isChosen ? `${t.accent}1a` : t.surface },
            ]}
          >
            <Icon name={card.icon} size={22} color={isChosen ? t.accent : t.textDim} />
            <AppText t={t} kind="label" color={t.text} style={styles.label}>
              {label}
            </AppText>
            <AppText
              t={t}
              kind="caption"
              maxFontSizeMultiplier={isLarge ? undefined : 1} // or a column would break its words
              style={styles.centred}
            >
              {translate(`panic.${card.text}Desc`)}
            </AppText>
          </Pressable>
        );
      })}
    </View>
  );
}

/**
 * line and equal belong together: both apply only while the cards share one row.
 */
const styles = StyleSheet.create({
  cards: { gap: 8, padding: 12 },
  line: { flexDirection: "row" },
  card: {
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 4,
    paddingVertical: 10,
    borderWidth: 1,
  },
  equal: { flex: 1 },
  label: { fontSize: 10, textAlign: "center" },
  centred: { textAlign: "center" },
});
