import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { FlatList, Pressable, StyleSheet } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { RefreshControl } from "@/platform/refreshControl";
import { useIdentity } from "@/store/identity";
import { useTheme } from "@/theme";
import type { FeedPost } from "@/types/feed";
import { LoadingNote } from "./LoadingNote";
import { Post } from "./Post";
import { useHeldPlace } from "./useHeldPlace";

interface PostListProps {
  /** Oldest first. */
  feed: readonly FeedPost[];
  isLoading: boolean;
  /** Others have posted what this phone can't read. */
  hasHidden: boolean;
  /** For the owner of the channel. */
  onDelete?: (post: FeedPost) => void;
  refreshing: boolean;
  onRefresh: () => void;
}

/** Upside down: it opens and stays at the newest post. */
export function PostList(props: PostListProps) {
  const { feed, isLoading, hasHidden, onDelete, refreshing, onRefresh } = props;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const ownId = useIdentity((s) => s.identity?.orvelId);
  const { end, isHeld, showAll } = useHeldPlace(feed, isLoading, ownId);
  const newestFirst = useMemo(() => feed.slice(0, end).reverse(), [feed, end]);
  /** Another list begins at its newest post, without running past thousands. */
  const [listNumber, setListNumber] = useState(0);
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
      renderItem={({ item }) => (
        <Post t={t} post={item} isOwn={item.from === ownId} onDelete={onDelete} />
      )}
      ListHeaderComponent={
        <>
          {hasHidden && !isHeld ? (
            <AppText t={t} kind="secondary" style={styles.hidden}>
              {translate("channels.postsHidden")}
            </AppText>
          ) : null}
          {isLoading ? <LoadingNote t={t} /> : null}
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
      keyboardShouldPersistTaps="handled"
      maintainVisibleContentPosition={KEEP_PLACE}
      contentContainerStyle={styles.posts}
      style={styles.all}
    />
  );
}

/** Of whoever reads older posts while new ones come. */
const KEEP_PLACE = { minIndexForVisible: 0, autoscrollToTopThreshold: 80 };

const styles = StyleSheet.create({
  all: { flex: 1 },
  posts: { gap: 10, padding: 12 },
  hidden: { textAlign: "center", padding: 12 },
  note: {
    flexDirection: "row",
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
    minHeight: 48,
  },
});
