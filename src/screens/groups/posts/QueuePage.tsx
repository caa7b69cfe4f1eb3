/*
 * Draws the queue of a group's posts as a list of cards, each with its author, marks, state, a
 * preview and buttons to edit or delete it. The rows come in through `queue`, while their text and
 * options are looked up by id in `opened`, so a row can be drawn before its content is there.
 * Editing and starting a post go back to the parent through callbacks. Deleting goes from the card
 * straight to the scheduled messages store, after a question. Nothing here sorts, filters or keeps
 * state.
 */
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AppText } from "@/components/AppText";
import { Card } from "@/components/Card";
import { EmptyState } from "@/components/EmptyState";
import { GhostButton } from "@/components/GhostButton";
import { Icon } from "@/components/Icon";
import { IconButton } from "@/components/IconButton";
import type { IconName } from "@/components/icons";
import { FlatList } from "@/components/lists";
import { Picture } from "@/components/Picture";
import { themedAlert } from "@/components/themedAlert";
import { formatQueueWhen } from "@/screens/chats/schedule/dateTime";
import { DEFAULT_POST_OPTIONS, useScheduledMessages } from "@/store/scheduledMessages";
import { type ThemePalette, useTheme } from "@/theme";
import type { Group } from "@/types/group";
import type { ScheduledMessage } from "@/types/queue";
import type { OpenedPost } from "./draft";
import { formatCountdown } from "./postTimes";

interface QueuePageProps {
  group: Group;
  isOwner: boolean;
  /**
   * Drawn in the order given. The ids serve as list keys and for the lookup in `opened`, so they
   * have to be unique.
   */
  queue: readonly ScheduledMessage[];
  /** By id. */
  opened: Readonly<Record<string, OpenedPost>>;
  /**
   * Called only for a row whose content is in `opened`, so the receiver gets real text and options
   * and not the blank filler.
   */
  onEdit: (row: ScheduledMessage, post: OpenedPost) => void;
  onNew: () => void;
}

/** The posts that wait for their time, drafts, and those that couldn't be posted. */
export function QueuePage({ group, isOwner, queue, opened, onEdit, onNew }: QueuePageProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  // `opened` is also handed over as `extraData`, because `renderItem` reads it: when a post's
  // content arrives while `queue` stays the same array, the rows still have to be drawn again. The
  // bottom inset is added to the padding so that the last button stays clear of the system's edge.
  return (
    <FlatList
      data={queue}
      extraData={opened}
      keyExtractor={({ id }) => id}
      contentContainerStyle={[styles.page, { paddingBottom: bottom + 16 }]}
      ListHeaderComponent={
        <View style={[styles.info, { backgroundColor: t.surface2, borderRadius: t.radius }]}>
          <Icon name="Info" size={18} color={t.textDim} />
          <AppText t={t} kind="secondary" style={styles.grow}>
            {translate("groupPosts.queueInfo")}
          </AppText>
        </View>
      }
      ListEmptyComponent={
        <EmptyState t={t} icon="Timer" title={translate("groupPosts.queueEmpty")} />
      }
      ListFooterComponent={
        <GhostButton t={t} label={`+ ${translate("groupPosts.newPost")}`} onPress={onNew} />
      }
      renderItem={({ item }) => {
        // Can be undefined when the row's content isn't there. The card then gets empty text with
        // the default options and shows "…", and its pencil does nothing, since opening the blank
        // filler for editing could overwrite the real post.
        const post = opened[item.id];
        return (
          <QueuedPost
            t={t}
            row={item}
            post={post ?? { text: "", options: DEFAULT_POST_OPTIONS }}
            groupName={group.name}
            isOwner={isOwner}
            onEdit={() => post && onEdit(item, post)}
          />
        );
      }}
    />
  );
}

interface QueuedPostProps {
  t: ThemePalette;
  row: ScheduledMessage;
  post: OpenedPost;
  groupName: string;
  isOwner: boolean;
  onEdit: () => void;
}

function QueuedPost({ t, row, post, groupName, isOwner, onEdit }: QueuedPostProps) {
  const { t: translate } = useTranslation();
  const { text, options } = post;
  // `asGroup` changes just the name at the head of the card; the foot names the user and their
  // role either way.
  const { asGroup, pinned, repeatWeekly, imagePath, filePath, fileName, poll, linkUrl } = options;
  const you = translate("groupAdmin.youLabel");
  const { status } = row;
  // Asks first. The post is cancelled by the destructive button alone; the other one closes the
  // question without any effect here.
  const askToDelete = () => {
    // Reads the store at the moment of the press, so the card needs no subscription to it.
    const cancel = () => useScheduledMessages.getState().cancelScheduled(row.id);
    themedAlert(translate("groupPosts.deleteTitle"), translate("groupPosts.deleteDesc"), [
      { text: translate("common.cancel"), style: "cancel" },
      {
        text: translate("common.delete"),
        style: "destructive",
        // The catch keeps a failed cancel from becoming an unhandled rejection. The card goes when
        // the row leaves `queue`, not by anything done here.
        onPress: () => void cancel().catch(() => {}),
      },
    ]);
  };
  // `key` is a translation key, not finished text. Without an icon the chip is just its label.
  const chip = (key: string, icon?: IconName) => (
    <View style={styles.chip}>
      {icon ? <Icon name={icon} size={12} color={t.accent} /> : null}
      <AppText t={t} kind="label" color={t.accent}>
        {translate(key)}
      </AppText>
    </View>
  );
  // A draft or a failed post shows its state in place of a countdown; any other status counts
  // down. The time left is taken while drawing, with no timer here, so it moves on only with a new
  // render: 90 minutes ahead reads "IN 1 H 30 M" in English. The preview takes the first that
  // isn't empty of text, poll question, file name and link, so a post with just a picture shows
  // "…" beside it. The square prefers the picture, then the file's icon, then the poll's.
  return (
    <Card t={t} style={pinned && { borderColor: t.accent }}>
      <View style={styles.head}>
        <View style={styles.marks}>
          <AppText t={t} kind="strong" numberOfLines={1} style={styles.shrink}>
            {asGroup ? groupName : you}
          </AppText>
          {pinned ? chip("groupPosts.pinnedChip", "Shield") : null}
          {repeatWeekly ? chip("groupPosts.weeklyChip") : null}
          {filePath ? <Icon name="PaperClip" size={14} color={t.textDim} /> : null}
          {poll ? chip("groupPosts.pollChip") : null}
          {linkUrl ? <Icon name="Globe" size={14} color={t.textDim} /> : null}
        </View>
        {status === "draft" ? (
          <AppText t={t} kind="label" color={t.textDim}>
            {translate("groupPosts.draftChip")}
          </AppText>
        ) : status === "failed" ? (
          <AppText t={t} kind="label" color={t.danger}>
            {translate("channels.notPosted")}
          </AppText>
        ) : (
          <AppText t={t} kind="label" color={t.accent}>
            {formatCountdown(row.sendAt - Date.now(), translate)}
          </AppText>
        )}
      </View>
      <View style={styles.body}>
        <View style={[styles.square, { backgroundColor: t.surface2 }]}>
          {imagePath ? (
            <Picture uri={imagePath} style={styles.fill} />
          ) : (
            <Icon name={filePath ? "PaperClip" : poll ? "Check" : "Bell"} color={t.textDim} />
          )}
        </View>
        <AppText t={t} numberOfLines={3} style={styles.grow}>
          {text || poll?.question || fileName || linkUrl || "…"}
        </AppText>
      </View>
      <View style={styles.foot}>
        <Icon name="Timer" size={14} color={t.textDim} />
        <AppText t={t} kind="caption" style={styles.grow}>
          {`${formatQueueWhen(row.sendAt)} · ${you} · ${translate(isOwner ? "groupPosts.ownerRole" : "groupAdmin.roleMod")}`}
        </AppText>
        <IconButton t={t} icon="Pencil" label={translate("groupPosts.editPost")} onPress={onEdit} />
        <IconButton
          t={t}
          icon="Trash"
          color={t.danger}
          label={translate("groupPosts.deleteTitle")}
          onPress={askToDelete}
        />
      </View>
    </Card>
  );
}

/**
 * `fill` repeats the 52 by 52 of `square`, so both have to change together or the picture no
 * longer covers it. `marks` wraps and `shrink` lets a long name be cut, which leaves room for the
 * state at the right. The negative margins of `foot` move its buttons towards the card's edge,
 * into the card's own padding.
 */
const styles = StyleSheet.create({
  page: { gap: 12, padding: 16 },
  info: { flexDirection: "row", gap: 10, padding: 14 },
  grow: { flex: 1 },
  shrink: { flexShrink: 1 },
  head: { flexDirection: "row", justifyContent: "space-between", gap: 12 },
  marks: { flex: 1, flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 8 },
  chip: { flexDirection: "row", alignItems: "center", gap: 4 },
  body: { flexDirection: "row", gap: 12 },
  square: {
    width: 52,
    height: 52,
    borderRadius: 12,
    overflow: "hidden",
    alignItems: "center",
    justifyContent: "center",
  },
  fill: { width: 52, height: 52 },
  foot: { flexDirection: "row", alignItems: "center", gap: 6, marginRight: -10, marginBottom: -8 },
});
