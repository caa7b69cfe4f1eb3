/*
 * Draws a small pill with an icon and a label in the accent colours, placed 12 points from the top
 * right corner of whatever contains it.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import type { ThemePalette } from "@/theme";

/** Lies over the picture's corner, and is never a part of it. */
export function Badge({ t }: { t: ThemePalette }) {
  const { t: translate } = useTranslation();
  return (
    <View style={[styles.badge, { backgroundColor: t.accent }]}>
      <Icon name="EyeOff" size={12} color={t.accentInk} />
      <AppText t={t} kind="label" color={t.accentInk}>
        {translate("viewOnce.previewBadge")}
      </AppText>
    </View>
  );
}

/**
 * The position is absolute, so the badge takes no room in the layout. Without `pointerEvents:
 * "none"` it would swallow touches meant for the picture below.
 */
const styles = StyleSheet.create({
  badge: {
    position: "absolute",
    top: 12,
    right: 12,
    flexDirection: "row",
    alignItems: "center",
    gap: 6,
    paddingHorizontal: 10,
    paddingVertical: 4,
    borderRadius: 12,
    pointerEvents: "none",
  },
});
