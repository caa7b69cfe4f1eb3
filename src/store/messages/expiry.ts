/*
 * Keeps the timers of chats and removes messages whose time is up. `pruneExpired` cuts them from
 * memory at once, has emptied stretches loaded again, and starts `deleteExpired` without waiting
 * for it. That one deletes the rows, then brings unread counts and previews up to date.
 */
import {
  deleteExpiredMessages,
  getAllChatEphemeralTimers,
  hasExpiredUnread,
  setChatEphemeralTimer,
} from "@/db/local";
import { type ExpiryClock, expiryClock, hasExpired } from "@/net/expiryClock";
import { isDuress, readToShow, storeThenShow } from "../shownData";
import { hasOnlyUnloaded } from "./pages";
import type { ActionsCreator, MessagesData } from "./state";

/** Disappearing messages. */
export interface ExpiryActions {
  setChatEphemeralTimer(chatId: string, seconds: number): Promise<void>;
  /** In seconds; 0: messages stay. */
  getEphemeralTimer(chatId: string): number;
  /** Of a message that is written now; null when it stays. */
  lifetimeOfNew(chatId: string): number | null;
  loadAllEphemeralTimers(): Promise<void>;
  /** Called every second. Returns at once. */
  pruneExpired(): void;
}

/** The next call of `pruneExpired` has come by then. */
const EXPIRING_MS = 2_000;

/** Memory without what has expired; the state itself when nothing has. */
function withoutExpired(state: MessagesData, clock: ExpiryClock): Partial<MessagesData> {
  // Only chats that lose something get a new list; the others keep theirs, so their screens aren't
  // drawn again.
  const lists = Object.entries(state.byChat).filter(([, list]) =>
    list.some((message) => hasExpired(message, clock)),
  );
  const pins = Object.entries(state.pinnedMsg).filter(([, pin]) => pin && hasExpired(pin, clock));
  const asides = Object.entries(state.aside).filter(([, aside]) =>
    [...aside.values()].some((message) => hasExpired(message, clock)),
  );
  // Zustand tells no subscriber when it gets the same state back. A new object would wake them all
  // every second.
  if (lists.length + pins.length + asides.length === 0) return state;
  const left = lists.map(([chatId, list]) => [chatId, list.filter((m) => !hasExpired(m, clock))]);
  return {
    byChat: { ...state.byChat, ...Object.fromEntries(left) },
    aside: {
      ...state.aside,
      ...Object.fromEntries(
        asides.map(([chatId, aside]) => [
          chatId,
          new Map([...aside].filter(([, message]) => !hasExpired(message, clock))),
        ]),
      ),
    },
    pinnedMsg: {
      ...state.pinnedMsg,
      ...Object.fromEntries(pins.map(([chatId]) => [chatId, null])),
    },
  };
}

export const expiryActions: ActionsCreator<ExpiryActions> = (set, get) => {
  // One run at a time. A call that comes meanwhile is dropped without loss: its previews are still
  // expired in memory, so a later call finds them again.
  let isDeleting = false;
  /** At the last call. Since then whoever deletes a chat may have deleted them as well. */
  let wasUnreadExpiring = false;

  async function deleteExpired(chatsToRefresh: readonly string[]): Promise<void> {
    if (isDeleting) return;
    isDeleting = true;
    const { unreadCounts, loadAllUnreads } = get();
    const hasUnread = Object.values(unreadCounts).some((count) => count > 0);
    // Asked before the deletion, since afterwards the rows can't tell. It looks two seconds ahead:
    // an unread message that ends in 1.5 seconds sets the flag now, so the next run counts anew
    // even if something else has deleted it by then.
    const isUnreadExpiring =
      hasUnread && (await hasExpiredUnread(Date.now() + EXPIRING_MS).catch(() => false));
    await deleteExpiredMessages().catch(() => {}); // the next second tries again
    if (isUnreadExpiring || wasUnreadExpiring) await loadAllUnreads().catch(() => {});
    wasUnreadExpiring = isUnreadExpiring;
    await Promise.allSettled(chatsToRefresh.map((chatId) => get().refreshPreview(chatId)));
    // Reached even after failures, as each step above catches its own; otherwise nothing would be
    // deleted until a restart.
    isDeleting = false;
  }

  return {
    setChatEphemeralTimer: (chatId, seconds) =>
      storeThenShow(
        () => setChatEphemeralTimer(chatId, seconds),
        () =>
          set(({ ephemeralTimers }) => ({
            ephemeralTimers: { ...ephemeralTimers, [chatId]: seconds },
          })),
      ),

    getEphemeralTimer: (chatId) => get().ephemeralTimers[chatId] ?? 0,

    // Seconds become milliseconds: 30 gives 30000, and 0 gives null.
    lifetimeOfNew: (chatId) => get().getEphemeralTimer(chatId) * 1000 || null,

    loadAllEphemeralTimers: async () => {
      if (isDuress()) return;
      const stored = await readToShow(getAllChatEphemeralTimers);
      if (!stored) return;
      // Stored timers win, but a chat that is known only in memory keeps its own.
      set(({ ephemeralTimers }) => ({ ephemeralTimers: { ...ephemeralTimers, ...stored } }));
    },

    pruneExpired: () => {
      const clock = expiryClock();
      set((state) => withoutExpired(state, clock));
      const { loadedChats, loadNewest } = get();
      for (const chatId of Object.keys(loadedChats)) {
        if (hasOnlyUnloaded(get(), chatId)) void loadNewest(chatId).catch(() => {});
      }
      // Previews aren't cut with the rest. They stay until the rows are deleted, and are then
      // refreshed.
      const outdated = Object.entries(get().previews).filter(([, p]) => hasExpired(p, clock));
      void deleteExpired(outdated.map(([chatId]) => chatId));
    },
  };
};
