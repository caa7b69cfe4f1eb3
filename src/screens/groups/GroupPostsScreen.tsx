/*
 * Lets the user write posts for a group and look through those that are waiting, on two tabs. The
 * queue comes from the scheduled messages of this group, and useOpened reads their contents with
 * openPost. The draft is held here, above both tabs, so that a post picked in the queue can be
 * loaded into the compose page. Saving leads to the queue, and editing or starting a post leads
 * back.
 */
import { useCallback, useState } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { BackButton } from "@/components/BackButton";
import { Icon } from "@/components/Icon";
import { TitleBadge } from "@/components/TitleBadge";
import { TopBar } from "@/components/TopBar";
import { TwoPages } from "@/components/TwoPages";
import { readPostText, useOpened, useQueue } from "@/screens/chats/schedule/useQueue";
import { useGroups } from "@/store/groups";
import { useIdentity } from "@/store/identity";
import { decryptPostOptions } from "@/store/scheduledMessages";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";
import type { ScheduledMessage } from "@/types/queue";
import { ComposePage } from "./posts/ComposePage";
import { draftOf, type OpenedPost } from "./posts/draft";
import { QueuePage } from "./posts/QueuePage";
import { usePostDraft } from "./posts/usePostDraft";

interface GroupPostsScreenProps {
  group: Group;
  onBack: () => void;
  /**
   * What the new post begins with, such as a text already typed in the chat.
   */
  initialText?: string;
}

/**
 * Reads the text first and then the options. If either fails, the whole post fails, so no half of
 * it is shown. It stands outside the component and is therefore the same function on each render.
 */
const openPost = async (row: ScheduledMessage): Promise<OpenedPost> => ({
  text: await readPostText(row),
  options: await decryptPostOptions(row.postMeta),
});

/** Announcements that go out at a time of the user's choice. */
export function GroupPostsScreen({ group: opened, onBack, initialText }: GroupPostsScreenProps) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  // Follows the store, so a new name or owner shows at once. If the group disappears meanwhile,
  // the one from the opening takes over, and the page stays with the text that was begun.
  const group = useGroups((s) => s.groups.find(({ id }) => id === opened.id)) ?? opened;
  // False while no identity is loaded, since undefined equals no id.
  const isOwner = useIdentity((s) => s.identity?.orvelId) === group.adminId;
  const [tab, setTab] = useState<"compose" | "queue">("compose");
  // Everything that hasn't been sent counts, drafts too. The callback changes only with the id, so
  // the hook isn't given a new filter on each render.
  const isQueued = useCallback(
    ({ groupId, status }: ScheduledMessage) => groupId === opened.id && status !== "sent",
    [opened.id],
  );
  const queue = useQueue(isQueued);
  const posts = useOpened(queue, openPost);
  // Gets the queue as well as the group. Both pages work on this one object, so it must not move
  // into the compose page.
  const work = usePostDraft(group, queue, initialText);
  const role = translate(isOwner ? "groupPosts.youAreOwner" : "groupPosts.youAreMod");
  // Passed under two names below, because i18next picks the plural form by count.
  const count = group.members.length;
  const members = translate("groupPosts.contextSub", { n: count, count });
  // The number on the queue tab is that of the filtered rows: one pending post and one draft give
  // 2.
  return (
    <AboveKeyboard style={[styles.page, { backgroundColor: t.bg }]}>
      <TopBar
        t={t}
        title={translate("groupPosts.title")}
        left={<BackButton t={t} onPress={onBack} />}
        right={<TitleBadge t={t} icon="Shield" label={translate("groupPosts.adminOnly")} />}
      />
      <View style={styles.context}>
        <Icon name="Users" size={28} color={group.avatarColor ?? t.accent} />
        <View style={styles.grow}>
          <AppText t={t} kind="strong" numberOfLines={1}>
            {group.name}
          </AppText>
          <AppText t={t} kind="label">{`${members} · ${role}`}</AppText>
        </View>
      </View>
      <TwoPages
        t={t}
        current={tab}
        onChange={setTab}
        pages={[
          {
            id: "compose",
            label: translate("groupPosts.tabCompose").toUpperCase(),
            content: <ComposePage group={group} work={work} onSaved={() => setTab("queue")} />,
          },
          {
            id: "queue",
            label: `${translate("groupPosts.tabQueue").toUpperCase()} · ${queue.length}`,
            content: (
              <QueuePage
                group={group}
                isOwner={isOwner}
                queue={queue}
                opened={posts}
                onEdit={(row, post) => {
                  // Loads the row into the shared draft before the tab changes, so that the
                  // compose page comes up with this post. Whether it goes out as the group is
                  // handed over separately.
                  work.open(draftOf(row, post), post.options.asGroup);
                  setTab("compose");
                }}
                onNew={() => setTab("compose")}
              />
            ),
          },
        ]}
      />
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  context: {
    flexDirection: "row",
    alignItems: "center",
    gap: 12,
    paddingHorizontal: 16,
    paddingVertical: 12,
  },
  grow: { flex: 1 },
});
