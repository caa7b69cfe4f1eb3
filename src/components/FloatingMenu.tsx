/*
 * Puts a card of actions over the screen inside `OverlayModal`. The parent owns `visible`: the
 * menu never hides itself but calls `onClose`, be it for the back key, for a tap beside the card,
 * which lands on the full-size `Pressable` behind it, or for a chosen item. A chosen item passes
 * through `pressOnce`, closes the menu and then runs its own action. `Opening` wraps the card and
 * plays its animation again each time `visible` turns true.
 */
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import Animated, {
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from "react-native-reanimated";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { ScrollView } from "./lists";
import { OverlayModal } from "./OverlayModal";
import { useLargeText } from "./useLargeText";
import { useOnePress } from "./useOnePress";

const OPENING = { duration: 160, easing: Easing.out(Easing.cubic) };

export interface FloatingMenuItem {
  /**
   * Serves as the React key of the row, so it must differ among the items of one menu.
   */
  key: string;
  icon?: ReactNode;
  label: string;
  onPress: () => void;
  /**
   * Colours the label alone. The icon comes as a finished node and keeps the colour it was made
   * with.
   */
  danger?: boolean;
}

interface FloatingMenuProps {
  t: ThemePalette;
  visible: boolean;
  onClose: () => void;
  title?: string;
  subtitle?: string;
  items: FloatingMenuItem[];
  /** Between the header and the items. */
  topContent?: ReactNode;
}

/** The context menu: a card of actions over the dimmed screen. */
export function FloatingMenu({
  t,
  visible,
  onClose,
  title,
  subtitle,
  items,
  topContent,
}: FloatingMenuProps) {
  const { t: translate } = useTranslation();
  // One guard for the whole menu: the presses of all rows go through the same function.
  const pressOnce = useOnePress();
  return (
    <OverlayModal visible={visible} onClose={onClose}>
      <Pressable
        role="button"
        aria-label={translate("common.closeMenu")}
        onPress={onClose}
        style={StyleSheet.absoluteFill}
      />
      <Opening visible={visible}>
        <View
          style={[
            styles.card,
            { backgroundColor: t.surface, borderColor: t.border, borderRadius: t.radiusL },
          ]}
        >
          {title || subtitle ? <Header t={t} title={title} subtitle={subtitle} /> : null}
          {topContent}
          <ScrollView style={styles.items} bounces={false}>
            {items.map((item, index) => (
              <Item
                key={item.key}
                t={t}
                item={item}
                last={index === items.length - 1}
                onPress={() =>
                  pressOnce(() => {
                    // Closing comes first, so that what the action sets has the last word. The
                    // other way round, an action that shows something through the same state would
                    // see it closed at once.
                    onClose();
                    item.onPress();
                  })
                }
              />
            ))}
          </ScrollView>
        </View>
      </Opening>
    </OverlayModal>
  );
}

/** Lets the card grow into its place. Shorter animations are the system's to ask for. */
function Opening({ visible, children }: { visible: boolean; children: ReactNode }) {
  const shown = useSharedValue(0);
  useEffect(() => {
    // On closing nothing is animated here: the value stays as it is, and the card keeps its size
    // while the window goes.
    if (!visible) return;
    // After an earlier opening the value is still 1, and an animation from 1 to 1 would show no
    // movement.
    shown.value = 0;
    shown.value = withTiming(1, OPENING);
  }, [visible, shown]);
  // At 0 the card is transparent and at 92% of its size, at 0.5 half opaque and at 96%, at 1 as it
  // stays.
  const look = useAnimatedStyle(
    () => ({ opacity: shown.value, transform: [{ scale: 0.92 + 0.08 * shown.value }] }),
    [shown],
  );
  return <Animated.View style={[styles.opening, look]}>{children}</Animated.View>;
}

interface HeaderProps {
  t: ThemePalette;
  title: string | undefined;
  subtitle: string | undefined;
}

function Header({ t, title, subtitle }: HeaderProps) {
  // With large text the title may take two lines before it is cut; the subtitle keeps to one.
  const isLarge = useLargeText();
  return (
    <View style={[styles.header, { borderBottomColor: t.divider }]}>
      {title ? (
        <AppText t={t} kind="heading" numberOfLines={isLarge ? 2 : 1}>
          {title}
        </AppText>
      ) : null}
      {subtitle ? (
        <AppText t={t} kind="label" numberOfLines={1}>
          {subtitle}
        </AppText>
      ) : null}
    </View>
  );
}

interface ItemProps {
  t: ThemePalette;
  item: FloatingMenuItem;
  last: boolean;
  onPress: () => void;
}

function Item({ t, item, last, onPress }: ItemProps) {
  return (
    <Pressable
      role="button"
      aria-label={item.label}
      onPress={onPress}
      android_ripple={{ color: t.surface2 }}
      style={({ pressed }) => [
        styles.item,
        !last && [styles.line, { borderBottomColor: t.divider }],
        pressed && { backgroundColor: t.surface2 },
      ]}
    >
      {item.icon}
      <AppText t={t} color={item.danger ? t.danger : t.text} style={styles.label}>
        {item.label}
      </AppText>
    </Pressable>
  );
}

/**
 * A long menu shrinks `card` and with it `items`, which then scrolls below a header of full
 * height. `flexGrow: 0` keeps a short list from stretching.
 */
const styles = StyleSheet.create({
  opening: { width: "100%", maxWidth: 340, maxHeight: "100%" },
  card: { flexShrink: 1, borderWidth: 1, overflow: "hidden" },
  header: { paddingHorizontal: 20, paddingVertical: 16, gap: 4, borderBottomWidth: 1 },
  items: { flexGrow: 0, flexShrink: 1 },
  item: {
    flexDirection: "row",
    alignItems: "center",
    gap: 14,
    minHeight: 52,
    paddingHorizontal: 20,
    paddingVertical: 12,
  },
  line: { borderBottomWidth: 1 },
  label: { flex: 1 },
});
