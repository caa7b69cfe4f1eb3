/*
 * Chooses how one message of a group is drawn. Its words are first taken out of the body, then
 * read both as a poll and as a post. A poll wins over an announcement, and what is neither goes to
 * the ordinary bubble. Names and vouching follow the contacts store, the tally follows the polls
 * store.
 */
import { useMemo } from "react";
import { View } from "react-native";
import { Bubble, type BubbleProps } from "@/screens/chats/bubble/Bubble";
import type { BubbleContext } from "@/screens/chats/bubble/Frame";
import { sendStateOf } from "@/screens/chats/bubble/kind";
import { parseGroupPostMarker } from "@/socket/bodyMarkers";
import { useContacts } from "@/store/contacts";
import { hasNamesake } from "@/store/contacts/namesakes";
import { isVouchedFor } from "@/store/groups/vouching";
import { usePollsStore } from "@/store/polls";
import type { Group } from "@/types/group";
import { parsePollBody } from "../polls/pollText";
import { AnnouncementCard } from "./AnnouncementCard";
import { PollCard } from "./PollCard";
import { SenderLine } from "./SenderLine";
import { mayAnnounce, senderOf, writtenText } from "./sender";

interface GroupBubbleProps extends BubbleProps {
  group: Group;
  onVote: (pollId: string, optionIndex: number, optionCount: number) => void;
}

/** One message of a group: as in any chat, with its sender over it, and polls and announcements. */
export function GroupBubble({ group, onVote, ...props }: GroupBubbleProps) {
  const { t, ground, m, online, onLongPress } = props;
  const { senderId } = m;
  const name = useContacts((s) => (senderId ? s.get(senderId)?.name : undefined));
  const isAmbiguous = useContacts((s) => hasNamesake(s.contacts, senderId, name));
  // The selector leaves its argument unused; it is there so that the check runs again when the
  // contacts change.
  const isVouched = useContacts(() => isVouchedFor(group, senderId));
  const sender = senderOf(m, group, () => name);
  const text = writtenText(m);
  const isOwn = m.direction === "out";
  // A deleted message is neither a poll nor an announcement, so it ends up in Bubble.
  const poll = m.deleted ? null : parsePollBody(text);
  const tally = usePollsStore((s) => (poll ? s.results[m.id] : undefined));
  const post = parseGroupPostMarker(text);
  // A post from somebody who may not announce is shown as a plain message with the parsed text.
  // The memo keeps the same object until the message or that text changes.
  const shown = useMemo(() => ({ ...m, body: post.text }), [m, post.text]);
  const isAnnouncement =
    post.isPost && !m.deleted && (!m.type || m.type === "text") && mayAnnounce(m, group);
  // A long press on a poll does nothing unless sending it failed.
  const context: BubbleContext = {
    t,
    ground,
    m,
    me: isOwn,
    sendState: sendStateOf(m, online),
    onLongPress: poll && m.deliveryStatus !== "failed" ? () => {} : () => onLongPress(m),
  };
  // A post made as the group carries the group's name on its card, so the sender is not named over
  // it.
  const isNamed = sender && !m.deleted && !(isAnnouncement && post.asGroup);
  return (
    <View>
      {isNamed ? <SenderLine t={ground} sender={sender} hasNamesake={isAmbiguous} /> : null}
      {poll ? (
        <PollCard
          context={context}
          poll={poll}
          tally={tally}
          onVote={(option, count) => onVote(m.id, option, count)}
        />
      ) : isAnnouncement ? (
        <AnnouncementCard context={context} post={post} groupName={group.name} />
      ) : (
        <Bubble
          {...props}
          mayFetch={isOwn || isVouched}
          m={shown}
          onLongPress={() => onLongPress(m)}
        />
      )}
    </View>
  );
}
