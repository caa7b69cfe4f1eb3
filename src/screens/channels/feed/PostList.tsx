/*
 * Shows a channel's posts in an upside-down list. The feed comes oldest first; useHeldPlace says
 * how much of it may be seen, and that part is reversed, so that index 0 is the newest post at the
 * bottom. While newer posts are held back, the list's header, which the inversion puts at the
 * bottom, drops the children and, once loading is over, offers a button to those posts. Pressing
 * it lets the whole feed through and starts a fresh list.
 */
import { type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { PixelRatio, Pressable, StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { FlatList } from "@/components/lists";
import { RefreshControl } from "@/platform/refreshControl";
import { lostIn, useChannels } from "@/store/channels";
import { useContacts } from "@/store/contacts";
import { hasNamesake } from "@/store/contacts/namesakes";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { FeedPost } from "@/types/feed";
import { Post } from "./Post";
import { useHeldPlace } from "./useHeldPlace";

interface PostListProps {
  /** Oldest first. */
  feed: readonly FeedPost[];
  channelId: string;
  isLoading: boolean;
  /** Stands behind the newest post. */
  children: ReactNode;
  /** For the owner of the channel. */
  onDelete?: (post: FeedPost) => void;
  /** For what the relay has lost. */
  onSendAgain?: (post: FeedPost) => Promise<void>;
  refreshing: boolean;
  onRefresh: () => void;
}

/** Upside down: it opens and stays at the newest post. */
export function PostList(props: PostListProps) {
  const { feed, channelId, isLoading, children, onDelete, onSendAgain, refreshing, onRefresh } =
    props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Undefined as long as there is no identity; no post then counts as the user's own.
  const ownId = useIdentity((s) => s.identity?.orvelId);
  const lost = useChannels(lostIn(channelId));
  const contacts = useContacts((s) => s.contacts);
  // Looked up once per rendered post, so a map spares a search through all contacts. A sender who
  // isn't among them goes by the bare id.
  const names = useMemo(() => new Map(contacts.map((one) => [one.orvelId, one.name])), [contacts]);
  const { end, isHeld, showAll } = useHeldPlace(feed, isLoading, ownId);
  // slice makes a copy before reverse turns it around in place, so the feed itself keeps the order
  // that useHeldPlace relies on. With 400 posts and an end of 20, the list gets positions 19 down
  // to 0.
  const newestFirst = useMemo(() => feed.slice(0, end).reverse(), [feed, end]);
  /** Another list begins at its newest post, without running past thousands. */
  const [listNumber, setListNumber] = useState(0);
  // Both changes land in one render, so the new list is mounted with the whole feed already in it.
  const showNewest = () => {
    showAll();
    setListNumber(listNumber + 1);
  };
  return (
    <FlatList
      key={listNumber}
      inverted
      data={newestFirst}
      keyExtractor={({ id }) => id}
      renderItem={({ item }) => {
        const isLost = lost.includes(item.id);
        const author = names.get(item.from) ?? item.from;
        return (
          <Post
            t={t}
            post={item}
            isOwn={item.from === ownId}
            author={author}
            hasNamesake={hasNamesake(contacts, item.from, author)}
            isLost={isLost}
            onDelete={isLost ? undefined : onDelete}
            onSendAgain={onSendAgain}
          />
        );
      }}
      ListHeaderComponent={
        <>
          {isHeld ? null : children}
          {isHeld && !isLoading ? (
            <Pressable role="button" onPress={showNewest} style={styles.note}>
              <Icon name="ChevronDown" size={18} color={t.accent} />
              <AppText t={t} kind="strong" color={t.accent}>
                {translate("channels.newerPosts")}
              </AppText>
            </Pressable>
          ) : null}
        </>
      }
      refreshControl={<RefreshControl refreshing={refreshing} onRefresh={onRefresh} />}
      maintainVisibleContentPosition={KEEP_PLACE}
      contentContainerStyle={styles.posts}
      style={styles.all}
    />
  );
}

/**
 * In layout units. At a pixel ratio of 3 the threshold below becomes 240.
 */
const NEAR_END = 80;

/** Of whoever reads older posts while new ones come. Android takes pixels. */
const KEEP_PLACE = {
  minIndexForVisible: 0,
  autoscrollToTopThreshold: PixelRatio.getPixelSizeForLayoutSize(NEAR_END),
};

const styles = StyleSheet.create({
  all: { flex: 1 },
  posts: { gap: 10, padding: 12 },
  note: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
    minHeight: 48,
  },
});
