/*
 * Lays out the chat of a group: header, call bar, search and offline strips, messages, and at the
 * bottom whatever the user may do there. The parts for messages are those of the other chats; the
 * group comes in through the conversation made by withGroup and through a bubble of its own. The
 * rights decide whether polls, replies and the composer are offered. Refs connect siblings that
 * have no state in common: the composer with the message list, and the typed text with the list of
 * names.
 */
import { useCallback, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { AboveKeyboard } from "@/components/AboveKeyboard";
import { AppText } from "@/components/AppText";
import { roomBelow } from "@/components/metrics";
import type { BubbleProps } from "@/screens/chats/bubble/Bubble";
import { Offline, SearchResults } from "@/screens/chats/chat/ChatStrips";
import { Composer } from "@/screens/chats/chat/Composer";
import { withGroup } from "@/screens/chats/chat/conversation";
import { MessageList, type MessageListHandle } from "@/screens/chats/chat/MessageList";
import { PickedPicture } from "@/screens/chats/chat/PickedPicture";
import { useChatLayers } from "@/screens/chats/chat/useChatLayers";
import { useChatSearch } from "@/screens/chats/chat/useChatSearch";
import { useOpenChat } from "@/screens/chats/chat/useOpenChat";
import { usePollsStore } from "@/store/polls";
import { useTheme } from "@/theme";
import type { Group } from "@/types/group";
import { useGroupRights } from "./admin/useGroupRights";
import { GroupBubble } from "./chat/GroupBubble";
import { GroupCallBar } from "./chat/GroupCallBar";
import { GroupChatHeader } from "./chat/GroupChatHeader";
import { InvitationAnswer } from "./chat/InvitationAnswer";
import { MentionList, type MentionListHandle, MentionSource } from "./chat/MentionList";
import { sendVote } from "./polls/sendVote";
import { useOpenGroup } from "./useOpenGroup";

interface GroupChatScreenProps {
  group: Group;
  onBack: () => void;
  onGroupDetail: () => void;
  onPoll: () => void;
  onAttach: () => void;
  /**
   * Gets the text to begin the post with. It is offered only to those who may post.
   */
  onSchedulePost: (initialText: string) => void;
  /** To the page of the call that runs. */
  onGroupCall: () => void;
}

/** The conversation of a group. */
export function GroupChatScreen({ group: opened, onBack, ...leads }: GroupChatScreenProps) {
  const { onGroupDetail, onPoll, onAttach, onSchedulePost, onGroupCall } = leads;
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const { bottom } = useSafeAreaInsets();
  // Handed to useOpenGroup and to the answer to an invitation, which have to share one ref.
  const isLeaving = useRef(false);
  // All below uses this group and not the prop, which is only the state at the time of opening.
  const group = useOpenGroup(opened, onBack, isLeaving);
  const { id: groupId, members } = group;
  const { maySend, mayPost } = useGroupRights(group);
  const search = useChatSearch(groupId);
  const conversation = withGroup(group);
  const list = useRef<MessageListHandle>(null);
  // The names are drawn over the messages, but the text they depend on lives in the composer.
  // MentionSource is rendered there through suggest and reaches the list by this ref.
  const names = useRef<MentionListHandle>(null);
  const { replyTo, setReplyTo, select, view, layers } = useChatLayers(conversation, maySend);
  // Runs after a sent message and after a sent picture. The optional call makes it do nothing
  // while no list is mounted.
  const showNewest = () => list.current?.showNewest();
  useOpenChat(groupId);
  // Once for each mount. Votes and polls are read in the background, and the chat doesn't wait for
  // them.
  useEffect(() => {
    void usePollsStore
      .getState()
      .hydrate()
      .catch(() => {}); // another profile, or the next visit reads them
  }, []);
  // Keeps its identity until the group object changes, so that a render for another reason, such
  // as a new reply, doesn't give the message list a new drawing function. The group has to be a
  // dependency, or bubbles would go on showing old members. The arguments of a vote are passed on
  // as they come, behind the id of the group.
  const draw = useCallback(
    (bubble: BubbleProps) => (
      <GroupBubble
        {...bubble}
        group={group}
        onVote={(...vote) => void sendVote(group.id, ...vote).catch(() => {})}
      />
    ),
    [group],
  );

  // The bottom has three forms, and their order matters. A pending invitation comes first, so it
  // has to be answered before the composer appears, whatever maySend says. Then comes the
  // composer, and for those who may not send a notice, which tells a removed group from one where
  // sending is restricted. Without maySend the poll and reply handlers are undefined as well, so
  // these ways to write are closed together with the composer.
  return (
    <AboveKeyboard style={styles.all}>
      <GroupChatHeader
        group={group}
        search={search}
        onBack={onBack}
        onGroupDetail={onGroupDetail}
        onPoll={maySend ? onPoll : undefined}
      />
      <GroupCallBar groupId={groupId} onExpand={onGroupCall} />
      <SearchResults t={t} search={search} />
      <Offline t={t} />
      <View style={styles.all}>
        <MessageList
          ref={list}
          chatId={groupId}
          mayFetch
          search={search}
          hasWallpaper={false}
          drawMessage={draw}
          onReply={maySend ? setReplyTo : undefined}
          onLongPress={select}
          onImagePress={view}
        />
        <MentionList ref={names} members={members} />
      </View>
      <View style={{ paddingBottom: roomBelow(bottom) }}>
        {group.pending ? (
          <InvitationAnswer t={t} groupId={groupId} isLeaving={isLeaving} />
        ) : maySend ? (
          <Composer
            conversation={conversation}
            replyTo={replyTo}
            onReplyEnd={() => setReplyTo(null)}
            onSent={showNewest}
            onAttach={onAttach}
            onSchedulePost={mayPost ? onSchedulePost : undefined}
            suggest={(text, write) => <MentionSource list={names} text={text} onChange={write} />}
          />
        ) : (
          <AppText t={t} kind="secondary" style={styles.notice}>
            {translate(group.removed ? "groupAdmin.removedBanner" : "groupAdmin.permSendLabel")}
          </AppText>
        )}
      </View>
      <PickedPicture conversation={conversation} onSent={showNewest} />
      {layers}
    </AboveKeyboard>
  );
}

const styles = StyleSheet.create({
  all: { flex: 1 },
  notice: { textAlign: "center", paddingHorizontal: 24, paddingVertical: 16 },
});
