/*
 * Counts the pending scheduled messages for one chat and shows the number in a small strip, or
 * nothing when there are none.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { useScheduledMessages } from "@/store/scheduledMessages";
import type { ThemePalette } from "@/theme";

/** How many texts still wait for their time. */
export function ScheduledStrip({ t, chatId }: { t: ThemePalette; chatId: string }) {
  // The selector returns a number, not the filtered list, which would be a new array each time.
  // With two pending texts for this chat, one pending for another and one no longer pending, it
  // gives 2.
  const count = useScheduledMessages(
    ({ scheduled }) =>
      scheduled.filter((one) => one.status === "pending" && one.recipientOrvelId === chatId).length,
  );
  const { t: translate } = useTranslation();
  // Stays below the hooks, which React needs to run in the same order on each draw.
  if (count === 0) return null;
  const text = translate("chat.scheduledCount", { count });
  return (
    <View aria-label={text} style={styles.strip}>
      <Icon name="Timer" size={14} color={t.accent} />
      <AppText t={t} kind="label" color={t.accent}>
        {text}
      </AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  strip: {
    flexDirection: "row",
    alignItems: "center",
    gap: 8,
    paddingHorizontal: 16,
    paddingTop: 8,
  },
});
