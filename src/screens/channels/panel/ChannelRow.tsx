import { memo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Pressable, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { bodyOfPost, previewLabel } from "@/notifications/previewLabel";
import { timeOfDay } from "@/screens/chats/bubble/dayLabel";
import type { PendingApplication, SubscribedChannel } from "@/store/channels";
import { useChannels } from "@/store/channels";
import type { ThemePalette } from "@/theme";
import { ChannelAvatar } from "../ChannelAvatar";

interface ChannelRowProps {
  t: ThemePalette;
  channel: SubscribedChannel;
  onOpen: (channelId: string) => void;
}

export const ChannelRow = memo(function ChannelRow({ t, channel, onOpen }: ChannelRowProps) {
  const { t: translate } = useTranslation();
  const { channelId, name, channelType, owned } = channel;
  const post = useChannels((s) => s.feeds[channelId]?.at(-1));
  return (
    <Pressable
      role="button"
      aria-label={name}
      onPress={() => onOpen(channelId)}
      android_ripple={{ color: t.surface2 }}
      style={({ pressed }) => [styles.row, pressed && { backgroundColor: t.surface }]}
    >
      <ChannelAvatar t={t} channel={channel} size={42} />
      <View style={styles.texts}>
        <View style={styles.line}>
          <AppText t={t} kind="strong" numberOfLines={1} style={styles.name}>
            {name}
          </AppText>
          {owned ? (
            <View style={styles.key}>
              <Icon name="Key" size={14} color={t.accent} />
            </View>
          ) : null}
        </View>
        {post ? (
          <AppText t={t} kind="secondary" numberOfLines={1}>
            {previewLabel(bodyOfPost(post), translate)}
          </AppText>
        ) : (
          <AppText t={t} kind="mono" color={t.textDim} style={styles.type}>
            {channelType}
          </AppText>
        )}
      </View>
      {post ? (
        <AppText t={t} kind="caption">
          {timeOfDay(post.ts)}
        </AppText>
      ) : (
        <Icon name="ChevronRight" size={18} color={t.textFaint} />
      )}
    </Pressable>
  );
});

interface WaitingRowsProps {
  t: ThemePalette;
  applications: readonly PendingApplication[];
}

export function WaitingRows({ t, applications }: WaitingRowsProps): ReactNode {
  const { t: translate } = useTranslation();
  if (applications.length === 0) return null;
  return (
    <View style={[styles.section, { borderBottomColor: t.divider }]}>
      <AppText t={t} kind="label" role="heading" style={styles.heading}>
        {translate("channels.pendingApplications")}
      </AppText>
      {applications.map(({ channelId, name }) => (
        <View key={channelId} style={[styles.row, styles.waiting]}>
          <Avatar t={t} size={42} name={name} seed={channelId} />
          <View style={styles.texts}>
            <AppText t={t} kind="strong" numberOfLines={1}>
              {name}
            </AppText>
            <AppText t={t} kind="secondary" color={t.accent}>
              {translate("channels.awaitingApproval")}
            </AppText>
          </View>
          <Icon name="Hourglass" size={18} color={t.textDim} />
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    minHeight: 68,
    paddingHorizontal: 16,
    paddingVertical: 8,
  },
  section: { borderBottomWidth: 1 },
  waiting: { opacity: 0.7 },
  texts: { flex: 1, gap: 2 },
  line: { flexDirection: "row", alignItems: "center", gap: 6 },
  name: { flexShrink: 1 },
  key: { width: 14 },
  type: { fontSize: 12, lineHeight: 18 },
  heading: { paddingHorizontal: 16, paddingTop: 12, paddingBottom: 4 },
});
