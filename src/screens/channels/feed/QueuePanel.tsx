/*
 * Shows the user's scheduled posts for one channel, as a small button with their count and as a
 * panel that lists them. useChannelQueue filters the shared queue down to the pending and failed
 * posts of that channel; the button and the panel both take such a queue as a prop and don't fetch
 * it themselves. The panel opens the texts of the posts on its own. Deleting goes through a
 * question to the store of scheduled messages, and a row disappears once the queue passed in no
 * longer has it.
 */
import { useCallback } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { useClosing } from "@/components/closings";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { themedAlert } from "@/components/themedAlert";
import { formatQueueWhen } from "@/screens/chats/schedule/dateTime";
import { readPostText, useOpened, useQueue } from "@/screens/chats/schedule/useQueue";
import { useScheduledMessages } from "@/store/scheduledMessages";
import { type ThemePalette, useTheme } from "@/theme";
import type { ScheduledMessage } from "@/types/queue";
import { CopyButton } from "./CopyButton";
import { formatCountdown } from "./queueTimes";

/** The user's posts to a channel that wait for their time, and those that couldn't be posted then. */
export const useChannelQueue = (channelId: string): readonly ScheduledMessage[] =>
  useQueue(
    useCallback(
      ({ channelId: id, status }) =>
        id === channelId && (status === "pending" || status === "failed"),
      [channelId],
    ),
  );

interface QueueButtonProps {
  t: ThemePalette;
  queue: readonly ScheduledMessage[];
  onPress: () => void;
}

export function QueueButton({ t, queue, onPress }: QueueButtonProps) {
  const { t: translate } = useTranslation();
  // One failed post is enough to colour the button: with nine pending and one failed it shows 10
  // in the danger colour.
  const color = queue.some(({ status }) => status === "failed") ? t.danger : t.accent;
  return (
    <Pressable
      role="button"
      aria-label={translate("channels.scheduledQueue")}
      onPress={onPress}
      style={styles.button}
    >
      <Icon name="Timer" size={18} color={color} />
      <AppText t={t} kind="mono" color={color}>
        {queue.length}
      </AppText>
    </Pressable>
  );
}

interface QueuePanelProps {
  queue: readonly ScheduledMessage[];
  onClose: () => void;
}

export function QueuePanel({ queue, onClose }: QueuePanelProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Keyed by post id. A text may not be there yet when its row is drawn, and the row then shows
  // three dots. An empty text replaces the dots, but gets no copy button.
  const texts = useOpened(queue, readPostText);
  useClosing();
  // Nothing is deleted until the destructive button of the alert is pressed; the other one has no
  // handler and just leaves the post in the queue.
  const askToDelete = (id: string) => {
    // The store is read when this is called, so the panel needs no subscription to it for the
    // action.
    const cancel = () => useScheduledMessages.getState().cancelScheduled(id);
    themedAlert(
      translate("channels.deleteScheduledTitle"),
      translate("channels.deleteScheduledDesc"),
      [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("common.delete"),
          style: "destructive",
          // The alert doesn't wait for the promise, so a failure has to be caught here or it would
          // end as an unhandled rejection. The post then stays listed for as long as the queue
          // holds it.
          onPress: () => void cancel().catch(() => {}),
        },
      ],
    );
  };
  // Both kinds of row show the planned time. A pending one adds what is left of it, reckoned from
  // the clock at render; a failed one says that it wasn't posted and lets the user copy its text,
  // provided that text has been opened.
  return (
    <View style={[styles.panel, { backgroundColor: t.surface, borderBottomColor: t.divider }]}>
      <View style={styles.header}>
        <AppText t={t} kind="label" style={styles.grow}>
          {`${translate("channels.scheduledQueueTitle")} · ${queue.length}`}
        </AppText>
        <IconButton t={t} icon="X" label={translate("common.close")} onPress={onClose} />
      </View>
      <ScrollView style={styles.rows}>
        {queue.map(({ id, sendAt, status }) => (
          <View key={id} style={styles.row}>
            <Icon name={status === "failed" ? "X" : "Timer"} size={16} color={t.textDim} />
            <View style={styles.grow}>
              <AppText t={t} numberOfLines={1}>
                {texts[id] ?? "..."}
              </AppText>
              {status === "failed" ? (
                <AppText t={t} kind="caption" color={t.danger}>
                  {`${formatQueueWhen(sendAt)} · ${translate("channels.notPosted")}`}
                </AppText>
              ) : (
                <AppText t={t} kind="caption" color={t.accent}>
                  {`${formatQueueWhen(sendAt)} · ${formatCountdown(sendAt - Date.now(), translate)}`}
                </AppText>
              )}
            </View>
            {status === "failed" && texts[id] ? <CopyButton t={t} text={texts[id]} /> : null}
            <IconButton
              t={t}
              icon="Trash"
              label={translate("channels.deleteScheduledTitle")}
              color={t.danger}
              size={18}
              onPress={() => askToDelete(id)}
            />
          </View>
        ))}
      </ScrollView>
    </View>
  );
}

/**
 * Four rows of the minimum height, 4 × 56 = 224, fit into the 240 of `rows`; a longer queue
 * scrolls, so the panel can't push the feed off the screen.
 */
const styles = StyleSheet.create({
  button: {
    flexDirection: "row",
    alignItems: "center",
    gap: 4,
    minHeight: 48,
    paddingHorizontal: 8,
  },
  panel: { borderBottomWidth: 1 },
  header: { flexDirection: "row", alignItems: "center", paddingLeft: 16 },
  grow: { flex: 1 },
  rows: { maxHeight: 240 },
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 10,
    minHeight: 56,
    paddingLeft: 16,
  },
});
