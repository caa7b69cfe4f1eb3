import { getOrCreateDecoyBlob } from "@/db/decoyData";
import {
  countSinceUnread,
  getAllDrafts,
  getChatDraft,
  getPinnedMessage,
  lastMessageByChat,
  loadChatPreviews,
  loadMessagesAround,
  loadMessagesOf,
  loadPageToShow,
  loadPinnedMessages,
  MESSAGE_PAGE_SIZE,
  perProfile,
} from "@/db/local";
import { hasExpired } from "@/net/expiryClock";
import type { Message, MessagePreview } from "@/types/message";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { without } from "@/utils/without";
import { isDuress, readToShow, rememberShownData } from "../shownData";
import { type ActionsCreator, findShown, type MessagesData, withAside } from "./state";

/**
 * What memory holds of the stored chats. Reading is safe beside appends without a check: the
 * database works in the order of the calls, and memory follows each step at once.
 */
export interface PageActions {
  /** What a chat list shows: previews, pins and drafts of all chats. Unread: `loadAllUnreads`. */
  loadChatList(): Promise<void>;
  /** Brings the newest page, once; all unread messages are on it. */
  loadChat(chatId: string): Promise<Message[]>;
  /** The page before the oldest message in memory. */
  loadOlder(chatId: string): Promise<void>;
  /** The page after the newest message in memory, when it is not the chat's newest. */
  loadNewer(chatId: string): Promise<void>;
  /** Moves to the stretch around a message. False when the chat has no such message. */
  loadAround(chatId: string, messageId: string): Promise<boolean>;
  /** Moves back to the newest page. */
  loadNewest(chatId: string): Promise<Message[]>;
  refreshPreview(chatId: string): Promise<void>;
  /** Brings what these messages answer, where memory doesn't have it. Pages come with it. */
  loadAnswered(chatId: string, messages: readonly Message[]): Promise<void>;
  /** See `aside`. */
  keepAside(chatId: string, messages: readonly Message[]): void;
}

const MAX_FIRST_PAGE = 1000;
const MAX_LOADED_CHATS = 10;

/** The latest last. Their messages stay in memory. */
const lastOpened = perProfile(() => new Set<string>());

function noteOpened(chatId: string): void {
  const chats = lastOpened();
  chats.delete(chatId);
  chats.add(chatId);
  const [oldest] = chats;
  if (chats.size > MAX_LOADED_CHATS && oldest !== undefined) chats.delete(oldest);
}

function withoutOtherChats(state: MessagesData): MessagesData {
  const keep = <T>(byChat: Record<string, T>): Record<string, T> =>
    Object.fromEntries(
      Object.entries(byChat).filter(([id]) => lastOpened().has(id) || !state.loadedChats[id]),
    );
  const { byChat, aside, loadedChats, hasOlder, hasNewer } = state;
  return {
    ...state,
    byChat: keep(byChat),
    aside: keep(aside),
    loadedChats: keep(loadedChats),
    hasOlder: keep(hasOlder),
    hasNewer: keep(hasNewer),
  };
}

const inChatsTurn = <T>(chatId: string, work: () => Promise<T>): Promise<T> =>
  inTurn(locks.messagesOf(chatId), work);

const loadedList = (state: MessagesData, chatId: string): Message[] | undefined =>
  state.loadedChats[chatId] ? state.byChat[chatId] : undefined;

/** All that was loaded has expired, and nothing is left from which one could scroll to the others. */
export const hasOnlyUnloaded = (state: MessagesData, chatId: string): boolean =>
  loadedList(state, chatId)?.length === 0 &&
  Boolean(state.hasOlder[chatId] || state.hasNewer[chatId]);

/** Whether memory has the chat's newest page, as it is stored. */
function hasNewestPage(state: MessagesData, chatId: string): boolean {
  const list = loadedList(state, chatId);
  if (!list || state.hasNewer[chatId] || hasOnlyUnloaded(state, chatId)) return false;
  const [newest, preview] = [list.at(-1), state.previews[chatId]];
  // Else the messages have come back from the future, and the preview with them.
  return !newest || !preview || newest.createdAt <= preview.createdAt;
}

/** Without what the page brings again: a message that came late stands among older ones. */
const withoutThose = (list: readonly Message[], page: readonly Message[]): Message[] => {
  const ids = new Set(page.map(({ id }) => id));
  return list.filter(({ id }) => !ids.has(id));
};

const showList = (
  state: MessagesData,
  chatId: string,
  list: Message[],
  edges: { hasOlder?: boolean; hasNewer?: boolean },
): Partial<MessagesData> => ({
  byChat: { ...state.byChat, [chatId]: list },
  loadedChats: { ...state.loadedChats, [chatId]: true },
  hasOlder: { ...state.hasOlder, [chatId]: edges.hasOlder ?? state.hasOlder[chatId] ?? false },
  hasNewer: { ...state.hasNewer, [chatId]: edges.hasNewer ?? state.hasNewer[chatId] ?? false },
});

/** Shows a stretch that may lie anywhere in the chat, in place of another one if there was any. */
const moveTo = (
  state: MessagesData,
  chatId: string,
  list: Message[],
  edges: { hasOlder: boolean; hasNewer: boolean },
): Partial<MessagesData> => {
  const moves = (state.moves[chatId] ?? 0) + (state.loadedChats[chatId] ? 1 : 0);
  return { ...showList(state, chatId, list, edges), moves: { ...state.moves, [chatId]: moves } };
};

const withPreview = (
  { previews }: MessagesData,
  chatId: string,
  preview: MessagePreview | undefined,
): Partial<MessagesData> => (preview ? { previews: { ...previews, [chatId]: preview } } : {});

/** Rows whose preview is as it was keep it, and aren't drawn anew. */
const keepSame = (
  before: Record<string, MessagePreview>,
  now: Record<string, MessagePreview>,
): Record<string, MessagePreview> =>
  Object.fromEntries(
    Object.entries(now).map(([chatId, preview]) => {
      const shown = before[chatId];
      const isSame =
        shown?.id === preview.id &&
        shown.body === preview.body &&
        Boolean(shown.deleted) === Boolean(preview.deleted);
      return [chatId, isSame ? shown : preview];
    }),
  );

export const pageActions: ActionsCreator<PageActions> = (set, get) => {
  async function loadDecoyChat(chatId: string): Promise<Message[]> {
    const isStillShown = rememberShownData();
    const stored = (await getOrCreateDecoyBlob()).messagesByChat[chatId] ?? [];
    const list = stored.filter((message) => !hasExpired(message));
    if (!isStillShown()) return [];
    const kept = loadedList(get(), chatId); // with what was changed there
    if (kept) return kept;
    set((state) => ({
      ...showList(state, chatId, list, { hasOlder: false, hasNewer: false }),
      ...withPreview(state, chatId, list.at(-1)),
      pinnedMsg: { ...state.pinnedMsg, [chatId]: list.find(({ pinned }) => pinned) ?? null },
    }));
    return list;
  }

  async function loadNewestPage(chatId: string): Promise<Message[]> {
    const read = await readToShow(async () => {
      const isAllRead = get().unreadCounts[chatId] === 0;
      const sinceUnread = isAllRead ? 0 : await countSinceUnread(chatId);
      const limit = Math.min(MESSAGE_PAGE_SIZE + sinceUnread, MAX_FIRST_PAGE);
      const page = loadPageToShow(chatId, { limit });
      return Promise.all([limit, page, getPinnedMessage(chatId), getChatDraft(chatId)]);
    });
    if (!read) return [];
    const [limit, { messages, answered }, pinned, draft] = read;
    const list = messages.reverse();
    set((state) => {
      const kept = withoutOtherChats(state);
      return {
        ...withAside(kept, chatId, answered),
        ...moveTo(kept, chatId, list, { hasOlder: list.length === limit, hasNewer: false }),
        ...withPreview(state, chatId, list.at(-1)),
        pinnedMsg: { ...state.pinnedMsg, [chatId]: pinned },
        drafts: draft === null ? state.drafts : { ...state.drafts, [chatId]: draft },
      };
    });
    return list;
  }

  const readNewest = (chatId: string): Promise<Message[]> =>
    isDuress() ? loadDecoyChat(chatId) : loadNewestPage(chatId);

  const extend = (chatId: string, direction: "older" | "newer"): Promise<void> =>
    inChatsTurn(chatId, async () => {
      const isOlder = direction === "older";
      const edge = isOlder ? "hasOlder" : "hasNewer";
      const list = loadedList(get(), chatId);
      if (!list || !get()[edge][chatId] || isDuress()) return;
      const next = isOlder ? { before: list[0] } : { after: list.at(-1) };
      const read = await readToShow(() => loadPageToShow(chatId, next));
      if (!read) return;
      const page = read.messages.reverse();
      set((state) => {
        const current = loadedList(state, chatId);
        if (!current) return state; // cleared meanwhile
        const others = withoutThose(current, page);
        return {
          ...withAside(state, chatId, read.answered),
          ...showList(state, chatId, isOlder ? [...page, ...others] : [...others, ...page], {
            [edge]: page.length === MESSAGE_PAGE_SIZE,
          }),
        };
      });
    });

  return {
    loadChatList: async () => {
      if (isDuress()) {
        const { contacts } = await getOrCreateDecoyBlob();
        await Promise.all(contacts.map(({ orvelId }) => get().loadChat(orvelId)));
        return;
      }
      const read = await readToShow(() =>
        Promise.all([loadChatPreviews(), loadPinnedMessages(), getAllDrafts()]),
      );
      if (!read) return;
      const [previews, pinnedMsg, drafts] = read;
      set((state) => ({ previews: keepSame(state.previews, previews), pinnedMsg, drafts }));
    },

    loadChat: async (chatId) => {
      noteOpened(chatId);
      return (
        loadedList(get(), chatId) ??
        inChatsTurn(chatId, async () => loadedList(get(), chatId) ?? readNewest(chatId))
      );
    },

    loadNewest: (chatId) => {
      noteOpened(chatId);
      return inChatsTurn(chatId, async () => {
        const list = hasNewestPage(get(), chatId) ? loadedList(get(), chatId) : undefined;
        return list ?? readNewest(chatId);
      });
    },

    loadOlder: (chatId) => extend(chatId, "older"),
    loadNewer: (chatId) => extend(chatId, "newer"),

    loadAround: async (chatId, messageId) => {
      await get().loadChat(chatId);
      return inChatsTurn(chatId, async () => {
        if (loadedList(get(), chatId)?.some(({ id }) => id === messageId)) return true;
        if (isDuress()) return false;
        const page = await readToShow(() => loadMessagesAround(chatId, messageId));
        if (!page?.messages.length) return false;
        const list = page.messages.reverse();
        set((state) => ({
          ...withAside(state, chatId, page.answered),
          ...moveTo(state, chatId, list, { hasOlder: true, hasNewer: true }),
        }));
        return true;
      });
    },

    loadAnswered: async (chatId, messages) => {
      const missing = messages.flatMap(({ replyToId }) =>
        replyToId && !findShown(get(), chatId, replyToId) ? [replyToId] : [],
      );
      if (missing.length === 0 || isDuress()) return;
      const answered = await readToShow(() => loadMessagesOf(chatId, missing));
      if (answered) get().keepAside(chatId, answered);
    },

    keepAside: (chatId, messages) => set((state) => withAside(state, chatId, messages)),

    refreshPreview: async (chatId) => {
      const preview = isDuress()
        ? (get().byChat[chatId]?.at(-1) ?? null)
        : await readToShow(() => lastMessageByChat(chatId));
      if (preview === undefined) return;
      set((state) =>
        preview
          ? withPreview(state, chatId, preview)
          : { previews: without(state.previews, chatId) },
      );
    },
  };
};
