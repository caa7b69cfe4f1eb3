/*
 * Draws a pressable card with an icon tile and, beside it, a heading, an explanation and a call to
 * action. It keeps no state: the palette is passed in and the press goes to the caller. A `badge`
 * does more than add its text, as it also turns the border, the icon and the call to action to the
 * accent colour.
 */
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { IconName } from "@/components/icons";
import type { ThemePalette } from "@/theme";

interface MethodCardProps {
  t: ThemePalette;
  icon: IconName;
  label: string;
  sub: string;
  /** What a press does. */
  cta: string;
  /** Marks the way to be preferred. */
  badge?: string;
  /**
   * The whole card is the target; `cta` is plain text without a press of its own.
   */
  onPress: () => void;
}

/** One way of adding somebody. */
export function MethodCard({ t, icon, label, sub, cta, badge, onPress }: MethodCardProps) {
  // Only for the call to action. The icon has its own pair, since without a badge it takes the
  // full text colour, not the dim one.
  const tint = badge ? t.accent : t.textDim;
  return (
    <Pressable
      role="button"
      onPress={onPress}
      style={({ pressed }) => [
        styles.card,
        { backgroundColor: t.surface, borderRadius: t.radius },
        { borderColor: badge ? `${t.accent}66` : t.border },
        pressed && styles.pressed,
      ]}
    >
      <View style={[styles.tile, { backgroundColor: t.surface2, borderRadius: t.radiusS }]}>
        <Icon name={icon} color={badge ? t.accent : t.text} />
      </View>
      <View style={styles.texts}>
        <View style={styles.heading}>
          <AppText t={t} kind="strong">
            {label}
          </AppText>
          {badge ? (
            <View style={[styles.badge, { backgroundColor: `${t.accent}1f` }]}>
              <AppText t={t} kind="label" color={t.accent}>
                {badge}
              </AppText>
            </View>
          ) : null}
        </View>
        <AppText t={t} kind="secondary">
          {sub}
        </AppText>
        <AppText t={t} kind="label" color={tint} style={styles.cta}>
          {cta}
        </AppText>
      </View>
    </Pressable>
  );
}

/**
 * The texts wrap within the width left beside the tile. The heading wraps too, so a badge without
 * room moves below the label, 4 apart.
 */
const styles = StyleSheet.create({
  card: { flexDirection: "row", gap: 14, padding: 16, borderWidth: 1 },
  pressed: { opacity: 0.75 },
  tile: { width: 44, height: 44, alignItems: "center", justifyContent: "center" },
  texts: { flex: 1, gap: 4 },
  heading: {
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    columnGap: 10,
    rowGap: 4,
  },
  badge: { paddingHorizontal: 8, paddingVertical: 2, borderRadius: 6 },
  cta: { marginTop: 6 },
});
