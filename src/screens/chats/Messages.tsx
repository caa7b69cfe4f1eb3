/*
 * Shows the messages of one chat, newest at the bottom, or a hint while there are none. Messages
 * loads the chat into the store and draws whatever the store then holds, so loaded and incoming
 * messages take the same path. It also marks the chat as read while the screen is shown. Each
 * message becomes a bubble, and own ones carry a sign of how far they have come.
 */
import { useEffect, useMemo } from "react";
import { useTranslation } from "react-i18next";
import { FlatList, StyleSheet, View } from "react-native";
import { AppText } from "@/components/AppText";
import { Icon } from "@/components/Icon";
import { useIsShown } from "@/components/shown";
import { useConnection } from "@/store/connection";
import { useContacts } from "@/store/contacts";
import { messagesOf, useMessages } from "@/store/messages";
import { useTheme } from "@/theme";
import type { DeliveryStatus, Message } from "@/types/message";

export function Messages({ chatId }: { chatId: string }) {
  // Reduced to a boolean inside the selector, so other changes to the contacts don't draw the
  // messages anew.
  const isContact = useContacts((s) => s.contacts.some(({ orvelId }) => orvelId === chatId));
  const messages = useMessages(messagesOf(chatId));
  // Copied first because reverse changes an array in place, and this one belongs to the store. An
  // inverted list puts its first item at the bottom: [a, b, c] becomes [c, b, a], and c stands
  // lowest.
  const newestFirst = useMemo(() => [...messages].reverse(), [messages]);
  const isShown = useIsShown();
  // A chat without an entry counts as having 0 unread. As a boolean it changes when the count
  // leaves 0 or returns to it, which is what starts the effect below.
  const hasUnread = useMessages((s) => (s.unreadCounts[chatId] ?? 0) > 0);
  useEffect(() => {
    // Nothing is loaded for an id that isn't among the contacts. Once it is added, isContact
    // changes and the effect runs again.
    if (isContact) void useMessages.getState().loadChat(chatId);
  }, [chatId, isContact]);
  useEffect(() => {
    // A message that arrives while the screen is hidden stays unread until isShown turns true, and
    // is marked then.
    if (isShown && hasUnread) void useMessages.getState().markRead(chatId);
  }, [chatId, isShown, hasUnread]);

  // Must follow the hooks above. It also holds while the chat is still being loaded, so the hint
  // can stand there briefly.
  if (messages.length === 0) return <NoMessages isContact={isContact} />;
  return (
    <FlatList
      inverted
      data={newestFirst}
      keyExtractor={(message) => message.id}
      renderItem={({ item }) => <Line message={item} />}
      keyboardShouldPersistTaps="handled"
      style={styles.messages}
    />
  );
}

/**
 * With a contact, the hint is about the empty chat; without one, it is the same text that the
 * empty chats tab shows.
 */
function NoMessages({ isContact }: { isContact: boolean }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const key = isContact ? "chat.emptyState" : "home.emptyPersonalDesc";
  return (
    <View style={styles.empty}>
      <AppText t={t} color={t.textDim} style={styles.hint}>
        {translate(key)}
      </AppText>
    </View>
  );
}

/**
 * One bubble. The direction picks side, colours and the corner that is less round: lower right for
 * own messages, lower left for the others.
 */
function Line({ message }: { message: Message }) {
  const { t } = useTheme();
  // A message without a status is treated as sent and gets the single check.
  const { body, direction, deliveryStatus = "sent" } = message;
  const own = direction === "out";
  const ink = own ? t.bubbleOutText : t.bubbleInText;
  return (
    <View
      testID="message"
      style={[
        styles.line,
        { borderRadius: t.radius, backgroundColor: own ? t.bubbleOut : t.bubbleIn },
        own ? styles.own : styles.other,
      ]}
    >
      <AppText t={t} selectable color={ink} style={styles.body}>
        {body}
      </AppText>
      {own ? <Delivery status={deliveryStatus} ink={ink} /> : null}
    </View>
  );
}

/**
 * Words for what hasn't gone out, an icon for the rest. Pending reads as sending when online and
 * as queued when offline, while failed reads the same in both. Sent has one check and later states
 * have two, which are dimmed to 0.6 until the message is read.
 */
function Delivery({ status, ink }: { status: DeliveryStatus; ink: string }) {
  const { t } = useTheme();
  const { t: translate } = useTranslation();
  const online = useConnection((s) => s.online);
  if (status === "pending" || status === "failed") {
    const pending = online ? "chat.sendingNow" : "chat.queued";
    return (
      <AppText t={t} kind="caption" color={ink} style={styles.status}>
        {translate(status === "failed" ? "chat.sendError" : pending)}
      </AppText>
    );
  }
  return (
    <View
      role="img"
      aria-label={status}
      style={[styles.status, status !== "read" && styles.unread]}
    >
      <Icon name={status === "sent" ? "Check" : "CheckCheck"} size={16} color={ink} />
    </View>
  );
}

/**
 * A line wraps and is aligned to its end: after a short text the status stands beside it, after a
 * long one it moves to a row of its own at the right. The body's maxWidth keeps a long text within
 * the bubble, which takes at most 82% of the width.
 */
const styles = StyleSheet.create({
  messages: { flex: 1 },
  empty: { flex: 1, justifyContent: "center", padding: 24 },
  hint: { textAlign: "center" },
  line: {
    maxWidth: "82%",
    flexDirection: "row",
    flexWrap: "wrap",
    justifyContent: "flex-end",
    columnGap: 8,
    marginVertical: 3,
    paddingHorizontal: 14,
    paddingVertical: 9,
  },
  own: { alignSelf: "flex-end", borderBottomRightRadius: 4 },
  other: { alignSelf: "flex-start", borderBottomLeftRadius: 4 },
  body: { maxWidth: "100%" },
  unread: { opacity: 0.6 },
  status: { alignSelf: "flex-end" },
});
