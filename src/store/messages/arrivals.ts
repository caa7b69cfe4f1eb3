import { appendDecoyMessage } from "@/db/decoyData";
import {
  getAllUnreadCounts,
  incrementUnread,
  insertReceivedMessage,
  MESSAGE_PAGE_SIZE,
  type Receipt,
  resetUnread,
  saveMessage,
} from "@/db/local";
import { hook } from "@/runtime/hook";
import {
  dismissNotificationsForChat,
  getActiveChatNotificationId,
  syncAppBadge,
} from "@/runtime/services";
import type { Message } from "@/types/message";
import type { NewJob } from "@/types/queue";
import { isDuress, readToShow, rememberShownData, storeThenShow } from "../shownData";
import type { ActionsCreator, MessagesData } from "./state";

export interface ArrivalActions {
  /**
   * Replaces a stored message of the same id: for messages made on this phone. The job that sends
   * it is stored with it.
   */
  append(message: Message, job?: NewJob): Promise<void>;
  /**
   * For messages of peers, whose ids are theirs to choose. What is to be noted of its envelope is
   * stored with it. "known": there is a message of that id, and nothing has changed. Fails in duress
   * mode, so that the envelope comes again.
   */
  appendReceived(message: Message, receipt?: Receipt): Promise<"stored" | "known">;
  markRead(chatId: string): Promise<void>;
  loadAllUnreads(): Promise<void>;
}

/** Brings a hidden contact's chat back to the chat list. */
export const showHiddenChat = hook<(chatId: string) => Promise<void>>(async () => {});

/** In its old place when it is there already. */
const addToList = (list: readonly Message[], message: Message): Message[] =>
  list.some(({ id }) => id === message.id)
    ? list.map((other) => (other.id === message.id ? message : other))
    : [...list, message];

/**
 * A chat that shows an older stretch gets the message when it comes to its newest page. One that
 * was never opened keeps no more than a page in memory.
 */
const addToChat = (state: MessagesData, message: Message): Partial<MessagesData> => {
  const { chatId } = message;
  const previews = { ...state.previews, [chatId]: message };
  if (state.hasNewer[chatId]) return { previews };
  const list = addToList(state.byChat[chatId] ?? [], message);
  const kept = state.loadedChats[chatId] ? list : list.slice(-MESSAGE_PAGE_SIZE);
  return { previews, byChat: { ...state.byChat, [chatId]: kept } };
};

const setUnread = (
  { unreadCounts }: MessagesData,
  chatId: string,
  count: number,
): Partial<MessagesData> =>
  unreadCounts[chatId] === count ? {} : { unreadCounts: { ...unreadCounts, [chatId]: count } };

const isOnScreen = (chatId: string): boolean => getActiveChatNotificationId() === chatId;

export const arrivalActions: ActionsCreator<ArrivalActions> = (set, get) => {
  function showIncoming(message: Message, isSeen: boolean): void {
    const { chatId } = message;
    const before = get().unreadCounts[chatId];
    if (isSeen && before !== 0) void resetUnread(chatId).catch(() => {});
    set((state) => ({
      ...addToChat(state, message),
      ...setUnread(state, chatId, isSeen ? 0 : (state.unreadCounts[chatId] ?? 0) + 1),
    }));
    void syncAppBadge();
    void showHiddenChat(chatId).catch(() => {});
  }

  function showOutgoing(message: Message): void {
    const { chatId } = message;
    set((state) => addToChat(state, message));
    const { hasNewer, loadNewest } = get();
    // whoever writes while an older stretch is shown wants to see the new message
    if (hasNewer[chatId]) void loadNewest(chatId).catch(() => {});
    void showHiddenChat(chatId).catch(() => {});
  }

  return {
    append: async (message, job) => {
      const { chatId, direction } = message;
      const isStillShown = rememberShownData();
      if (isDuress()) {
        await appendDecoyMessage(chatId, message);
        if (isStillShown()) set((state) => addToChat(state, message));
        return;
      }
      await saveMessage(message, job);
      const isSeen = direction === "out" || isOnScreen(chatId);
      if (!isSeen) void incrementUnread(chatId).catch(() => {});
      if (!isStillShown()) return;
      if (direction === "in") showIncoming(message, isSeen);
      else showOutgoing(message);
    },

    appendReceived: async (message, receipt) => {
      if (isDuress()) throw new Error("duress_mode");
      const isStillShown = rememberShownData();
      const isSeen = isOnScreen(message.chatId);
      if (!(await insertReceivedMessage(message, !isSeen, receipt))) return "known";
      if (isStillShown()) showIncoming(message, isSeen);
      return "stored";
    },

    markRead: async (chatId) => {
      await storeThenShow(
        () => resetUnread(chatId),
        () => set((state) => setUnread(state, chatId, 0)),
      );
      void syncAppBadge();
      if (!isDuress()) void dismissNotificationsForChat(chatId);
    },

    loadAllUnreads: async () => {
      if (isDuress()) return;
      const stored = await readToShow(getAllUnreadCounts);
      if (!stored) return;
      set(({ unreadCounts }) => ({ unreadCounts: { ...unreadCounts, ...stored } }));
      void syncAppBadge();
    },
  };
};
