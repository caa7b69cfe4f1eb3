import type { StateCreator } from "zustand";
import type { Message, MessagePreview } from "@/types/message";
import type { ArrivalActions } from "./arrivals";
import type { ChangeActions } from "./changes";
import type { ChatActions } from "./chats";
import type { ExpiryActions } from "./expiry";
import type { PageActions } from "./pages";
import type { SearchActions } from "./search";

/** All by chat id: the peer's Orvel ID, or a group's id. */
export interface MessagesData {
  /**
   * Oldest first. One stretch of a loaded chat, without a gap; of another chat what was appended
   * since the start.
   */
  byChat: Record<string, Message[]>;
  /**
   * Messages that may lie outside that stretch, and are shown all the same: what others answer, what
   * a search has found, what the user is about to answer. By chat id and their own, which peers choose.
   */
  aside: Record<string, ReadonlyMap<string, Message>>;
  loadedChats: Record<string, boolean>;
  /** Whether the database may hold messages before, or after, those in memory. */
  hasOlder: Record<string, boolean>;
  hasNewer: Record<string, boolean>;
  /** Grows when a chat moves to another stretch, which may be as long as the one before. */
  moves: Record<string, number>;
  previews: Record<string, MessagePreview>;
  pinnedMsg: Record<string, Message | null>;
  /** Seconds until a message disappears. */
  ephemeralTimers: Record<string, number>;
  unreadCounts: Record<string, number>;
  /** The oldest unread message; missing where there is none. */
  firstUnread: Record<string, string>;
  /** Grows with each message that its author deletes: what was found before may show it. */
  deletions: number;
  drafts: Record<string, string>;
  /** A picture and a video that were picked for the chat, and haven't been taken over yet. */
  pendingMediaUri: Record<string, string>;
  pendingVideoUri: Record<string, string>;
}

export type MessagesState = MessagesData &
  PageActions &
  ArrivalActions &
  ChangeActions &
  ExpiryActions &
  ChatActions &
  SearchActions;

export type ActionsCreator<Actions> = StateCreator<MessagesState, [], [], Actions>;

export const INITIAL_DATA: MessagesData = {
  byChat: {},
  aside: {},
  loadedChats: {},
  hasOlder: {},
  hasNewer: {},
  moves: {},
  previews: {},
  pinnedMsg: {},
  ephemeralTimers: {},
  unreadCounts: {},
  firstUnread: {},
  deletions: 0,
  drafts: {},
  pendingMediaUri: {},
  pendingVideoUri: {},
};

/** Of a message that leaves now; null when it stays. One that has left before keeps its end. */
export const endOf = ({ expiresAt, lifetimeMs }: Message, leavesAtMs = Date.now()): number | null =>
  expiresAt ?? (lifetimeMs ? leavesAtMs + lifetimeMs : null);

export const asSent = (message: Message): Message => ({
  ...message,
  expiresAt: endOf(message),
  deliveryStatus: "sent",
});

export const findShown = (
  { byChat, aside }: Pick<MessagesData, "byChat" | "aside">,
  chatId: string,
  messageId: string,
): Message | undefined =>
  byChat[chatId]?.find(({ id }) => id === messageId) ?? aside[chatId]?.get(messageId);

/** Keeps them as they are from now on, wherever the chat moves. */
export function withAside(
  { aside }: Pick<MessagesData, "aside">,
  chatId: string,
  messages: readonly Message[],
): Pick<MessagesData, "aside"> {
  if (messages.length === 0) return { aside };
  const kept = new Map(aside[chatId]);
  for (const message of messages) kept.set(message.id, message);
  return { aside: { ...aside, [chatId]: kept } };
}

/**
 * Changes a message wherever memory shows it. Gives the state itself when it doesn't, so that
 * nothing is drawn anew.
 */
export function changeMessage(
  state: MessagesData,
  chatId: string,
  messageId: string,
  change: (message: Message) => Partial<Message>,
): Partial<MessagesData> {
  const list = state.byChat[chatId];
  const pinned = state.pinnedMsg[chatId];
  const changed: Partial<MessagesData> = {};
  if (list?.some(({ id }) => id === messageId)) {
    const next = list.map((m) => (m.id === messageId ? { ...m, ...change(m) } : m));
    changed.byChat = { ...state.byChat, [chatId]: next };
  }
  const beside = state.aside[chatId]?.get(messageId);
  if (beside) {
    Object.assign(changed, withAside(state, chatId, [{ ...beside, ...change(beside) }]));
  }
  if (pinned?.id === messageId) {
    changed.pinnedMsg = { ...state.pinnedMsg, [chatId]: { ...pinned, ...change(pinned) } };
  }
  return Object.keys(changed).length > 0 ? changed : state;
}
