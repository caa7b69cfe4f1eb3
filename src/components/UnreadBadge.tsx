/*
 * Shows the count as `badgeText` words it, in a pill of fixed height; the letters ignore the
 * user's font scale so that they don't outgrow it.
 */
import { StyleSheet, View } from "react-native";
import type { ThemePalette } from "@/theme";
import { AppText } from "./AppText";
import { badgeText } from "./unreadBadges";

/** How many messages of a chat are unread; nothing without any. */
export function UnreadBadge({ t, count }: { t: ThemePalette; count: number }) {
  const text = badgeText(count);
  if (!text) return null;
  return (
    <View style={[styles.badge, { backgroundColor: t.accent }]}>
      <AppText t={t} kind="caption" color={t.accentInk} allowFontScaling={false}>
        {text}
      </AppText>
    </View>
  );
}

/**
 * The radius is half the height: short text gives a circle, longer text a pill.
 */
const styles = StyleSheet.create({
  badge: {
    minWidth: 22,
    height: 22,
    borderRadius: 11,
    paddingHorizontal: 6,
    alignItems: "center",
    justifyContent: "center",
  },
});
