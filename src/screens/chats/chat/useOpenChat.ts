import { useEffect, useRef } from "react";
import { useIsSeen, useIsShown } from "@/components/shown";
import { perProfile } from "@/db/local";
import { setActiveChatNotificationId } from "@/notifications/push";
import { emitTyping, sendReadReceipts } from "@/socket/controlMessages";
import { messagesOf, useMessages } from "@/store/messages";
import { usePreferences } from "@/store/preferences";
import type { Contact } from "@/types/contact";

/** Each is a message of its own, so what comes meanwhile shares the next one. */
const NEXT_RECEIPT_MS = 1_000;

/** What the rest of the app is told of a chat that is on screen. */
export function useOpenChat(chatId: string): void {
  const isShown = useIsShown();
  const isSeen = useIsSeen();
  const hasUnread = useMessages((s) => (s.unreadCounts[chatId] ?? 0) > 0);
  const opened = useRef<string | null>(null);
  useEffect(() => {
    if (!isShown) return;
    const { loadChat, loadNewest } = useMessages.getState();
    // Memory may hold the stretch that was looked at last time. Whoever only comes back stays there.
    const load = opened.current === chatId ? loadChat : loadNewest;
    opened.current = chatId;
    void load(chatId).catch(() => {});
    setActiveChatNotificationId(chatId);
    return () => {
      setActiveChatNotificationId(null);
      emitTyping(chatId, false);
    };
  }, [chatId, isShown]);
  useEffect(() => {
    if (!isSeen || !hasUnread) return;
    void useMessages
      .getState()
      .markRead(chatId)
      .catch(() => {});
  }, [chatId, isSeen, hasUnread]);
}

/**
 * By contact: what was told needn't be told again whenever the chat is opened. Without a connection the
 * receipts wait, and hold up what is written after them.
 */
const toldTo = perProfile(() => new Map<string, Set<string>>());

/**
 * Tells the peer what has been read. Whoever only asks to write isn't told, nor who is blocked. All
 * unread messages are on the first page, so those before it are no news.
 */
export function useReadReceipts({ orvelId, pending, blocked }: Contact): void {
  const isSeen = useIsSeen();
  const isWanted = usePreferences((s) => s.readReceipts) && !pending && !blocked;
  const isLoaded = useMessages((s) => s.loadedChats[orvelId] ?? false);
  const since = useRef<number | null>(null);
  useEffect(() => {
    if (!isLoaded) return;
    const shown = messagesOf(orvelId);
    const from = since.current ?? shown(useMessages.getState())[0]?.createdAt ?? 0;
    since.current = from;
    if (!isSeen || !isWanted) return;
    let pause: ReturnType<typeof setTimeout> | undefined;
    const tell = () => {
      pause = undefined;
      const told = toldTo().get(orvelId) ?? new Set();
      toldTo().set(orvelId, told);
      const read = shown(useMessages.getState())
        .filter(
          ({ id, direction, deleted, createdAt }) =>
            direction === "in" && !deleted && createdAt >= from && !told.has(id),
        )
        .map(({ id }) => id);
      if (read.length === 0) return;
      for (const id of read) told.add(id);
      sendReadReceipts(orvelId, read);
      pause = setTimeout(tell, NEXT_RECEIPT_MS);
    };
    tell();
    const stopFollowing = useMessages.subscribe((now, before) => {
      if (!pause && shown(now) !== shown(before)) tell();
    });
    return () => {
      stopFollowing();
      if (!pause) return;
      clearTimeout(pause);
      if (usePreferences.getState().readReceipts) tell();
      clearTimeout(pause);
    };
  }, [isLoaded, isSeen, isWanted, orvelId]);
}
