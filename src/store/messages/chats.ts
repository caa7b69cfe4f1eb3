import {
  deleteChatState,
  deleteContactMessages,
  failWaitingMessages,
  setChatDraft,
} from "@/db/local";
import { dismissNotificationsForChat, syncAppBadge } from "@/runtime/services";
import { without } from "@/utils/without";
import { isDuress, rememberShownData, storeThenShow } from "../shownData";
import type { ActionsCreator, MessagesData } from "./state";

export interface ChatActions {
  saveDraft(chatId: string, text: string): Promise<void>;
  /**
   * Deletes the messages with their media, and the draft. The session with the peer stays: the next
   * message still has to open. So does the timer, unless nobody is left to write to.
   */
  clearChat(chatId: string, options?: { keepsTimer?: boolean }): Promise<void>;
  /** What still waits for the network doesn't leave any more. */
  failWaiting(chatId: string): Promise<void>;
  /** Null: it was taken over. */
  setPendingMedia(chatId: string, uri: string | null): void;
  setPendingVideo(chatId: string, uri: string | null): void;
}

const withoutChat = (state: MessagesData, chatId: string): Partial<MessagesData> => ({
  byChat: without(state.byChat, chatId),
  aside: without(state.aside, chatId),
  loadedChats: without(state.loadedChats, chatId),
  hasOlder: without(state.hasOlder, chatId),
  hasNewer: without(state.hasNewer, chatId),
  previews: without(state.previews, chatId),
  pinnedMsg: without(state.pinnedMsg, chatId),
  unreadCounts: without(state.unreadCounts, chatId),
  firstUnread: without(state.firstUnread, chatId),
  drafts: without(state.drafts, chatId),
});

const withPending = (
  pending: Record<string, string>,
  chatId: string,
  uri: string | null,
): Record<string, string> =>
  uri === null ? without(pending, chatId) : { ...pending, [chatId]: uri };

export const chatActions: ActionsCreator<ChatActions> = (set, get) => ({
  saveDraft: (chatId, text) => {
    const draft = text.trim();
    return storeThenShow(
      () => setChatDraft(chatId, draft || null),
      () =>
        set(({ drafts }) => ({
          drafts: draft ? { ...drafts, [chatId]: draft } : without(drafts, chatId),
        })),
    );
  },

  clearChat: async (chatId, { keepsTimer = true } = {}) => {
    const withoutIt = (state: MessagesData) => ({
      ...withoutChat(state, chatId),
      ...(!keepsTimer && { ephemeralTimers: without(state.ephemeralTimers, chatId) }),
    });
    if (isDuress()) {
      // an empty list that counts as loaded: the decoy's messages don't come back
      set((state) => ({
        ...withoutIt(state),
        byChat: { ...state.byChat, [chatId]: [] },
        loadedChats: { ...state.loadedChats, [chatId]: true },
      }));
      void syncAppBadge();
      return;
    }
    const isStillShown = rememberShownData();
    let hasFailed = false;
    const rowsAndFiles = deleteContactMessages(chatId);
    rowsAndFiles.catch(() => {
      hasFailed = true;
    });
    // The rows are gone when this step is done. Memory doesn't wait for the files as well, or it
    // would lose a message that comes meanwhile.
    await (keepsTimer ? setChatDraft(chatId, null) : deleteChatState(chatId));
    if (!hasFailed && isStillShown()) {
      set(withoutIt);
      void syncAppBadge();
      void dismissNotificationsForChat(chatId);
    }
    await rowsAndFiles;
  },

  failWaiting: async (chatId) => {
    if (isDuress()) return;
    const isStillShown = rememberShownData();
    const ids = await failWaitingMessages(chatId);
    if (!isStillShown()) return;
    for (const id of ids) get().showDelivery(chatId, id, "failed");
  },

  setPendingMedia: (chatId, uri) =>
    set((state) => ({ pendingMediaUri: withPending(state.pendingMediaUri, chatId, uri) })),
  setPendingVideo: (chatId, uri) =>
    set((state) => ({ pendingVideoUri: withPending(state.pendingVideoUri, chatId, uri) })),
});
