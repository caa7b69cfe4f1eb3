import { decoyIsSaved } from "@/db/decoyData";
import {
  getAllUnread,
  insertReceivedMessage,
  insertReceivedTogether,
  type JobBatch,
  type JointReceipt,
  MESSAGE_PAGE_SIZE,
  type MessageWithJob,
  markUnread,
  type Receipt,
  resetUnread,
  saveMessage,
  saveMessagesTogether,
} from "@/db/local";
import { hook } from "@/runtime/hook";
import {
  dismissNotificationsForChat,
  dismissNotificationsOfGone,
  getActiveChatNotificationId,
  syncAppBadge,
} from "@/runtime/services";
import type { ArrivingMessage, Message } from "@/types/message";
import type { NewJob } from "@/types/queue";
import { without } from "@/utils/without";
import { isDuress, readToShow, rememberShownData, storeThenShow } from "../shownData";
import { type ActionsCreator, type MessagesData, type MessagesState, withAside } from "./state";

export interface ArrivalActions {
  /**
   * Replaces a stored message of the same id: for messages made on this phone. The job that sends
   * it is stored with it. `isNews`: counts as unread unless the chat is on screen.
   */
  append(message: Message, job?: NewJob | JobBatch, isNews?: boolean): Promise<void>;
  /** One text for many chats: all of them or none. Not in duress mode. */
  appendTogether(messages: readonly MessageWithJob[]): Promise<void>;
  /**
   * For messages of peers, whose ids are theirs to choose. What is to be noted of its envelope is
   * stored with it. "known": there is a message of that id, and nothing has changed. Fails in duress
   * mode, so that the envelope comes again. `isLate`: newer ones of its sender were there before.
   */
  appendReceived(
    message: ArrivingMessage,
    receipt?: Receipt,
    isLate?: boolean,
  ): Promise<"stored" | "known">;
  /** The same for the newest of one chat: all of them, or none and a failure when one is known. */
  appendReceivedTogether(
    chatId: string,
    messages: readonly ArrivingMessage[],
    receipt: JointReceipt,
  ): Promise<void>;
  markRead(chatId: string): Promise<void>;
  /** Also when some of them may have gone: then their notifications go, too. */
  loadAllUnreads(): Promise<void>;
}

/** Brings a hidden contact's chat back to the chat list. */
export const showHiddenChat = hook<(chatId: string) => Promise<void>>(async () => {});

/**
 * Where the database has it, so that nothing moves at a restart: after the others of its time. What
 * lies beyond the stretch in memory comes with the next page.
 */
function addToList(state: MessagesData, message: Message): Message[] {
  const { chatId, createdAt } = message;
  const list = state.byChat[chatId] ?? [];
  if (list.some(({ id }) => id === message.id)) {
    return list.map((other) => (other.id === message.id ? message : other));
  }
  const at = list.findLastIndex((other) => other.createdAt <= createdAt) + 1;
  const isBeyond = at === list.length ? state.hasNewer[chatId] : at === 0 && state.hasOlder[chatId];
  return isBeyond ? list : [...list.slice(0, at), message, ...list.slice(at)];
}

const isNewest = ({ previews }: MessagesData, { chatId, id, createdAt }: Message): boolean => {
  const preview = previews[chatId];
  return !preview || preview.id === id || preview.createdAt <= createdAt;
};

/** A chat that was never opened keeps no more than a page in memory. */
const addToChat = (state: MessagesData, message: Message): Partial<MessagesData> => {
  const { chatId } = message;
  const list = addToList(state, message);
  const kept = state.loadedChats[chatId] ? list : list.slice(-MESSAGE_PAGE_SIZE);
  return {
    byChat: { ...state.byChat, [chatId]: kept },
    ...(state.aside[chatId]?.has(message.id) && withAside(state, chatId, [message])),
    ...(isNewest(state, message) && { previews: { ...state.previews, [chatId]: message } }),
  };
};

const withoutUnread = (state: MessagesData, chatId: string): Partial<MessagesData> =>
  state.unreadCounts[chatId] === 0
    ? {}
    : {
        unreadCounts: { ...state.unreadCounts, [chatId]: 0 },
        firstUnread: without(state.firstUnread, chatId),
      };

/** A message that came late may stand before the others. */
function addUnread(state: MessagesData, { chatId, id, createdAt }: Message): Partial<MessagesData> {
  const { unreadCounts, firstUnread, byChat } = state;
  const knownId = firstUnread[chatId];
  const known = byChat[chatId]?.find((message) => message.id === knownId);
  const isFirst = !knownId || (known !== undefined && known.createdAt > createdAt);
  return {
    unreadCounts: { ...unreadCounts, [chatId]: (unreadCounts[chatId] ?? 0) + 1 },
    firstUnread: isFirst ? { ...firstUnread, [chatId]: id } : firstUnread,
  };
}

/** Below the others, like any new message. */
const asLast = ({ byChat }: MessagesData, message: Message): Message => ({
  ...message,
  createdAt: Math.max(message.createdAt, byChat[message.chatId]?.at(-1)?.createdAt ?? 0),
});

const isOnScreen = (chatId: string): boolean => getActiveChatNotificationId() === chatId;

export const arrivalActions: ActionsCreator<ArrivalActions> = (set, get) => {
  /** Pages bring it with them. */
  function showAnswered(chatId: string, messages: readonly Message[]): void {
    const { loadedChats, loadAnswered } = get();
    if (loadedChats[chatId]) void loadAnswered(chatId, messages).catch(() => {});
  }

  /** All of one chat. */
  function showIncoming(chatId: string, messages: readonly Message[], isSeen: boolean): void {
    const before = get().unreadCounts[chatId];
    if (isSeen && before !== 0) void resetUnread(chatId).catch(() => {});
    const add = (state: MessagesState, message: Message): MessagesState => ({
      ...state,
      ...addToChat(state, message),
      ...(isSeen ? withoutUnread(state, chatId) : addUnread(state, message)),
    });
    set((state) => messages.reduce(add, state));
    showAnswered(chatId, messages);
    void syncAppBadge();
    void showHiddenChat(chatId).catch(() => {});
  }

  function showOutgoing(message: Message): void {
    const { chatId } = message;
    set((state) => addToChat(state, message));
    showAnswered(chatId, [message]);
    const { hasNewer, loadNewest } = get();
    // whoever writes while an older stretch is shown wants to see the new message
    if (hasNewer[chatId]) void loadNewest(chatId).catch(() => {});
    void showHiddenChat(chatId).catch(() => {});
  }

  return {
    append: async (message, job, isNews = message.direction === "in") => {
      const { chatId } = message;
      const isStillShown = rememberShownData();
      if (isDuress()) {
        await get().loadChat(chatId);
        if (!isStillShown()) return;
        set((state) => addToChat(state, asLast(state, message)));
        return decoyIsSaved();
      }
      const stored = await saveMessage(message, job, "end");
      const isSeen = !isNews || isOnScreen(chatId);
      if (!isSeen) void markUnread(message.id).catch(() => {});
      if (!isStillShown()) return;
      if (isNews) showIncoming(chatId, [stored], isSeen);
      else showOutgoing(stored);
    },

    appendTogether: async (messages) => {
      const isStillShown = rememberShownData();
      const stored = await saveMessagesTogether(messages);
      if (isStillShown()) for (const message of stored) showOutgoing(message);
    },

    appendReceived: async (message, receipt, isLate = false) => {
      if (isDuress()) throw new Error("duress_mode");
      const isStillShown = rememberShownData();
      const isSeen = isOnScreen(message.chatId);
      const place = isLate ? "late" : "end";
      const stored = await insertReceivedMessage(message, !isSeen, receipt, place);
      if (!stored) return "known";
      if (isStillShown()) showIncoming(message.chatId, [stored], isSeen);
      return "stored";
    },

    appendReceivedTogether: async (chatId, messages, receipt) => {
      if (isDuress()) throw new Error("duress_mode");
      const isStillShown = rememberShownData();
      const isSeen = isOnScreen(chatId);
      const stored = await insertReceivedTogether(chatId, messages, !isSeen, receipt);
      if (isStillShown()) showIncoming(chatId, stored, isSeen);
    },

    markRead: async (chatId) => {
      await storeThenShow(
        () => resetUnread(chatId),
        () => set((state) => withoutUnread(state, chatId)),
      );
      void syncAppBadge();
      if (!isDuress()) void dismissNotificationsForChat(chatId);
    },

    loadAllUnreads: async () => {
      if (isDuress()) return;
      const stored = await readToShow(getAllUnread);
      if (!stored) return;
      const chats = Object.entries(stored);
      set(({ unreadCounts }) => ({
        unreadCounts: {
          ...Object.fromEntries(Object.keys(unreadCounts).map((chatId) => [chatId, 0])),
          ...Object.fromEntries(chats.map(([chatId, { count }]) => [chatId, count])),
        },
        firstUnread: Object.fromEntries(chats.map(([chatId, { firstId }]) => [chatId, firstId])),
      }));
      void syncAppBadge();
      void dismissNotificationsOfGone();
    },
  };
};
