/*
 * Draws the lines of the channels page: one kind for channels the user is in, which can be opened,
 * and one for applications that still wait for an answer. Both build on the same line component,
 * so they share their layout. A channel's line follows its newest post in the store, while waiting
 * lines draw just what they are given.
 */
import { memo, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Avatar } from "@/components/Avatar";
import { Icon } from "@/components/Icon";
import { bodyOfPost, groupPreviewLabel } from "@/notifications/previewLabel";
import { timeOfDay } from "@/screens/chats/bubble/dayLabel";
import type { PendingApplication, SubscribedChannel } from "@/store/channels";
import { useChannels } from "@/store/channels";
import type { ThemePalette } from "@/theme";
import { ChannelAvatar } from "../ChannelAvatar";
import { ChannelLine } from "../ChannelLine";
import { codeOfRequest } from "../requestCode";
import { TYPE_KEYS } from "../TypeChoice";

interface ChannelRowProps {
  t: ThemePalette;
  channel: SubscribedChannel;
  onOpen: (channelId: string) => void;
}

/**
 * Memoized so that a redraw of the list skips rows whose props are the same. That works only while
 * the parent passes the same onOpen function each time. A new last post still redraws the row
 * through the store.
 */
export const ChannelRow = memo(function ChannelRow({ t, channel, onOpen }: ChannelRowProps) {
  const { t: translate } = useTranslation();
  const { channelId, name, channelType, owned } = channel;
  // Selects the last post alone, so changes to older posts or other channels don't redraw this
  // row. It is undefined for a missing feed as well as for an empty one, and the row then shows
  // the channel's type and an arrow in place of preview and time.
  const post = useChannels((s) => s.feeds[channelId]?.at(-1));
  const mark = owned ? <Icon name="Key" size={14} color={t.accent} /> : null;
  const trailing = post ? (
    <AppText t={t} kind="caption">
      {timeOfDay(post.ts)}
    </AppText>
  ) : (
    <Icon name="ChevronRight" size={18} color={t.textFaint} />
  );
  return (
    <ChannelLine
      t={t}
      name={name}
      picture={<ChannelAvatar t={t} channel={channel} size={42} />}
      mark={mark}
      trailing={trailing}
      onPress={() => onOpen(channelId)}
    >
      {post ? (
        <AppText t={t} kind="secondary" numberOfLines={1}>
          {groupPreviewLabel(bodyOfPost(post), translate)}
        </AppText>
      ) : (
        <AppText t={t} kind="mono" color={t.textDim} style={styles.type}>
          {translate(TYPE_KEYS[channelType])}
        </AppText>
      )}
    </ChannelLine>
  );
});

interface WaitingRowsProps {
  t: ThemePalette;
  applications: readonly PendingApplication[];
}

export function WaitingRows({ t, applications }: WaitingRowsProps): ReactNode {
  const { t: translate } = useTranslation();
  // Otherwise the heading and the dividing line would stand there with nothing between them.
  if (applications.length === 0) return null;
  // These lines get no onPress. The code comes from the applicant's key by the same function that
  // the owner's list of requests uses, so both sides can compare what they see.
  return (
    <View style={[styles.section, { borderBottomColor: t.divider }]}>
      <AppText t={t} kind="label" role="heading" style={styles.heading}>
        {translate("channels.pendingApplications")}
      </AppText>
      {applications.map(({ channelId, name, epkB64 }) => (
        <ChannelLine
          key={channelId}
          t={t}
          name={name}
          picture={<Avatar t={t} size={42} name={name} seed={channelId} />}
          trailing={<Icon name="Hourglass" size={18} color={t.textDim} />}
        >
          <AppText t={t} kind="secondary" color={t.accent}>
            {translate("channels.awaitingApproval")}
          </AppText>
          <AppText t={t} kind="mono">
            {codeOfRequest(epkB64)}
          </AppText>
          <AppText t={t} kind="caption" color={t.text}>
            {translate("channels.compareCode")}
          </AppText>
        </ChannelLine>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  section: { borderBottomWidth: 1 },
  type: { fontSize: 12, lineHeight: 18 },
  heading: { paddingHorizontal: 16, paddingTop: 12, paddingBottom: 4 },
});
