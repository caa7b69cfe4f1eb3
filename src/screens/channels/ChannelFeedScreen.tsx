/*
 * Shows one channel: its posts, the queue of posts to come, and the composer. Posts, loading state
 * and troubles come from the channel store by channelId, and useOpenFeed supplies the load that
 * both pulling down and retrying use. What the user may do follows from the subscription: an owner
 * can delete, and whoever may post can send a lost post again. A channel known just from the
 * directory still gets its name and picture.
 */
import { useCallback, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { IconButton } from "@/components/IconButton";
import { ScrollView } from "@/components/lists";
import { TitleBadge } from "@/components/TitleBadge";
import { TopBar } from "@/components/TopBar";
import { themedAlert } from "@/components/themedAlert";
import { useSyncRefresh } from "@/components/useSyncRefresh";
import { RefreshControl } from "@/platform/refreshControl";
import { useChannels } from "@/store/channels";
import { useIdentity } from "@/store/identity";
import { canScheduleChannelPost } from "@/store/scheduledMessages";
import { useTheme } from "@/theme";
import type { FeedPost } from "@/types/feed";
import { orTell } from "./alerts";
import { ChannelAvatar } from "./ChannelAvatar";
import { Composer } from "./feed/Composer";
import { useWhyEmpty } from "./feed/emptyFeed";
import { HiddenAuthors, useHiddenAuthors } from "./feed/HiddenAuthors";
import { LoadingNote } from "./feed/LoadingNote";
import { LoadTrouble } from "./feed/LoadTrouble";
import { PostList } from "./feed/PostList";
import { sendLostAgain } from "./feed/posting";
import { QueueButton, QueuePanel, useChannelQueue } from "./feed/QueuePanel";
import { useOpenFeed } from "./feed/useOpenFeed";
import { useChannelSelfHydrate } from "./useChannelSelfHydrate";

interface ChannelFeedScreenProps {
  channelId: string;
  onBack: () => void;
  /**
   * Left out, the top bar has no button for it.
   */
  onOpenInfo?: () => void;
}

/**
 * One array for all renders. A fresh [] in its place would look like a changed feed each time.
 */
const NO_POSTS: readonly FeedPost[] = [];

export function ChannelFeedScreen({ channelId, onBack, onOpenInfo }: ChannelFeedScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  const identity = useIdentity((s) => s.identity);
  // Undefined while the user isn't subscribed, which also hides the note on hidden authors and the
  // trouble below.
  const channel = useChannels((s) => s.subscribed.find((one) => one.channelId === channelId));
  // Stands in for the name and picture of a channel without subscription; it gives no rights.
  const listed = useChannels((s) => s.directory.find((one) => one.channelId === channelId));
  const feed = useChannels((s) => s.feeds[channelId]) ?? NO_POSTS;
  const isLoading = useChannels((s) => s.loading.includes(channelId));
  const trouble = useChannels((s) => s.troubles[channelId]);
  const hidden = useHiddenAuthors(channelId);
  // Yields a translation key, drawn in place of the posts when the feed is empty, or nothing to
  // draw.
  const whyEmpty = useWhyEmpty(channelId, hidden.length > 0);
  useChannelSelfHydrate(channel);
  const load = useOpenFeed(channelId);
  const { refreshing, onRefresh } = useSyncRefresh(identity, load);
  // The subscription wins over the directory if both know the channel.
  const known = channel ?? listed;
  /** Now or later. */
  const mayPost = canScheduleChannelPost(channel, identity !== null);
  const queue = useChannelQueue(channelId);
  // Says what the user last chose and outlives an emptied queue: the panel goes with the last
  // entry, and returns with the next one unless it was closed.
  const [isQueueOpen, setQueueOpen] = useState(false);
  const hasQueue = queue.length > 0;

  // Nothing is deleted before the user confirms. The callback is kept between renders so that
  // PostList gets the same function until the channel or the language changes.
  const askToDelete = useCallback(
    (post: FeedPost) =>
      themedAlert(translate("channels.deletePostTitle"), translate("channels.deletePostDesc"), [
        { text: translate("common.cancel"), style: "cancel" },
        {
          text: translate("common.delete"),
          style: "destructive",
          // The post is named to the store by its seqNum within this channel; orTell takes care of
          // a failure, so the promise isn't awaited.
          onPress: () => {
            const { deletePost } = useChannels.getState();
            void orTell("common.error", () => deletePost(channelId, post.seqNum));
          },
        },
      ]),
    [channelId, translate],
  );
  // Without ownership PostList gets no handler at all. A channel merely listed in the directory
  // counts as not owned.
  const onDelete = channel?.owned ? askToDelete : undefined;
  // Kept for the same reason as askToDelete, and handed on further down just while the user may
  // post.
  const sendAgain = useCallback((post: FeedPost) => sendLostAgain(channelId, post), [channelId]);
  /** What is missing among the posts, and why. */
  const missing = (
    <>
      {channel ? (
        <HiddenAuthors
          t={t}
          channelId={channelId}
          knowsSomebody={channel.owned || feed.some(({ from }) => from !== identity?.orvelId)}
          authors={hidden}
        />
      ) : null}
      {channel && trouble ? (
        <LoadTrouble
          t={t}
          trouble={trouble}
          isRetrying={isLoading}
          onRetry={() => void load().catch(() => {})}
        />
      ) : isLoading ? (
        <LoadingNote t={t} />
      ) : null}
    </>
  );

  // The notes built above go along with either branch, so trouble shows with and without posts.
  // For a subscribed channel trouble takes the place of the loading note, and its retry drops the
  // rejection, which would otherwise go unhandled. An empty feed sits in a ScrollView of its own
  // so that it can still be pulled down to refresh. If neither source knows the channel, the bar
  // shows the general title and an avatar made from the id alone.
  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={known?.name ?? translate("channels.title")}
        left={
          <View style={styles.left}>
            <BackButton t={t} onPress={onBack} />
            <ChannelAvatar
              t={t}
              size={28}
              channel={known ?? { channelId, name: "", avatarHash: null }}
            />
          </View>
        }
        right={
          <>
            {hasQueue ? (
              <QueueButton t={t} queue={queue} onPress={() => setQueueOpen(!isQueueOpen)} />
            ) : null}
            <TitleBadge t={t} icon="Lock" label={translate("channels.sealed")} />
            {onOpenInfo ? (
              <IconButton
                t={t}
                icon="MoreVertical"
                label={translate("channelInfo.title")}
                onPress={onOpenInfo}
              />
            ) : null}
          </>
        }
      />
      {hasQueue && isQueueOpen ? (
        <QueuePanel queue={queue} onClose={() => setQueueOpen(false)} />
      ) : null}
      {feed.length > 0 ? (
        <PostList
          feed={feed}
          channelId={channelId}
          isLoading={isLoading}
          onDelete={onDelete}
          onSendAgain={mayPost ? sendAgain : undefined}
          refreshing={refreshing}
          onRefresh={onRefresh}
        >
          {missing}
        </PostList>
      ) : (
        <ScrollView
          refreshControl={<RefreshControl refreshing={refreshing} onRefresh={onRefresh} />}
          style={styles.page}
          contentContainerStyle={styles.missing}
        >
          {whyEmpty ? (
            <AppText t={t} color={t.textDim} style={styles.empty}>
              {translate(whyEmpty)}
            </AppText>
          ) : null}
          {missing}
        </ScrollView>
      )}
      <Composer channelId={channelId} mayPost={mayPost} />
      <View style={{ height: bottom + 8 }} />
    </AboveKeyboard>
  );
}

/**
 * The page style is used twice, for the whole screen and for the scroll area of an empty feed,
 * which thus pushes the composer to the bottom.
 */
const styles = StyleSheet.create({
  page: { flex: 1 },
  left: { flexDirection: "row", alignItems: "center", marginRight: 6 },
  missing: { padding: 12 },
  empty: { textAlign: "center", padding: 36 },
});
