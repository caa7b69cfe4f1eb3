/*
 * Changes single messages, first in the database and then in memory, so that a failed write leaves
 * the shown state as it was. A change that depends on the present value goes through
 * `changeFound`, which takes its turn within the chat, looks the message up and hands it to the
 * work. Changes with a fixed new value skip that turn and store directly. The actions that begin
 * with "show" touch memory alone, for values that are in the database already. What the chat list
 * shows as well is written to the preview in the same step.
 */
import {
  advanceMessageDelivery,
  getMessage,
  getPinnedMessage,
  nextDeliveryStatus,
  setMessageDeleted,
  setMessageLifetime,
  setMessagePinned,
  setMessageReactions,
  setMessageStarred,
  setRemoteMessageDeleted,
  updateMessageAttachments,
  updateMessageMediaUri,
} from "@/db/local";
import type { DeliveryStatus, Message, MessageAttachment } from "@/types/message";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { ifStillShown, isDuress, rememberShownData, storeThenShow } from "../shownData";
import {
  type ActionsCreator,
  changeMessage,
  findShown,
  type MessagesData,
  withAside,
} from "./state";

/** Changes of one message, wherever it is: in memory, or only in the database. */
export interface ChangeActions {
  /**
   * The toggles turn round whatever value they find when their turn comes. An id that isn't found,
   * or that belongs to another chat, changes nothing and doesn't fail.
   */
  toggleStar(chatId: string, messageId: string): Promise<void>;
  togglePin(chatId: string, messageId: string): Promise<void>;
  toggleReaction(
    chatId: string,
    messageId: string,
    emoji: string,
    reactorId?: string,
  ): Promise<void>;
  /** Moves the status on, see `nextDeliveryStatus`. */
  updateDelivery(chatId: string, messageId: string, status: DeliveryStatus): Promise<void>;
  /** The same for a status that is stored already. */
  showDelivery(chatId: string, messageId: string, status: DeliveryStatus): void;
  /** And for the end that a message gets when it leaves. */
  showExpiry(chatId: string, messageId: string, expiresAt: number): void;
  /** For a message that was to stay, but hasn't left yet. */
  setLifetime(chatId: string, messageId: string, lifetimeMs: number): Promise<void>;
  setMediaUri(chatId: string, messageId: string, uri: string): Promise<void>;
  setAttachments(
    chatId: string,
    messageId: string,
    attachments: readonly MessageAttachment[],
  ): Promise<void>;
  softDelete(chatId: string, messageId: string): Promise<void>;
  /** As the author of a received message asks; others change nothing. */
  remoteDelete(chatId: string, messageId: string, senderId: string): Promise<void>;
}

/**
 * Merged over a message, which keeps its place in the list and loses its content. Fields that
 * aren't named here, such as star and reactions, stay as they are.
 */
const DELETED = { deleted: true, body: "", mediaUri: null, attachments: null };

/** For fields that the chat list shows as well. */
function changeWithPreview(
  state: MessagesData,
  chatId: string,
  id: string,
  fields: Partial<Message>,
): Partial<MessagesData> {
  // The preview is an entry of its own beside the lists. It takes the fields only if it shows this
  // very message; otherwise an older message's fields would end up in the newest one's preview.
  const changed = changeMessage(state, chatId, id, () => fields);
  const preview = state.previews[chatId];
  if (preview?.id !== id) return changed;
  return { ...changed, previews: { ...state.previews, [chatId]: { ...preview, ...fields } } };
}

/** A chat has one pinned message at most. */
function showPinned(state: MessagesData, message: Message, pinned: boolean): Partial<MessagesData> {
  const { id, chatId } = message;
  const pinnedMsg = { ...state.pinnedMsg, [chatId]: pinned ? { ...message, pinned } : null };
  // One pass sets the new pin and clears the old one: with A pinned, pinning B gives A false and B
  // true. Messages whose flag is right already keep their object, and a missing flag counts as
  // false.
  const list = state.byChat[chatId]?.map((m) => {
    const isPinned = pinned && m.id === id;
    return Boolean(m.pinned) === isPinned ? m : { ...m, pinned: isPinned };
  });
  // Only messages with the wrong flag get through the filter, so turning it round gives the right
  // one.
  const aside = [...(state.aside[chatId]?.values() ?? [])]
    .filter((m) => Boolean(m.pinned) !== (pinned && m.id === id))
    .map((m) => ({ ...m, pinned: !m.pinned }));
  return {
    pinnedMsg,
    ...withAside(state, chatId, aside),
    ...(list && { byChat: { ...state.byChat, [chatId]: list } }),
  };
}

/**
 * Adds the reactor, or takes them out if they are there: ["a", "self"] becomes ["a"] for "self",
 * and the next call brings "self" back. An emoji without reactors loses its key. The given object
 * isn't changed, as memory still shows it.
 */
function withReaction(
  reactions: Message["reactions"],
  emoji: string,
  reactorId: string,
): Record<string, string[]> {
  const { [emoji]: reactors = [], ...others } = reactions ?? {};
  const left = reactors.filter((id) => id !== reactorId);
  const next = left.length < reactors.length ? left : [...reactors, reactorId];
  return next.length > 0 ? { ...reactions, [emoji]: next } : others;
}

export const changeActions: ActionsCreator<ChangeActions> = (set, get) => {
  const change = (chatId: string, id: string, fields: (message: Message) => Partial<Message>) =>
    set((state) => changeMessage(state, chatId, id, fields));

  // Memory comes first, and in duress mode it is the only source. The database is asked by id
  // alone, so the chat is compared afterwards.
  async function findMessage(chatId: string, messageId: string): Promise<Message | null> {
    const shown = findShown(get(), chatId, messageId);
    if (shown || isDuress()) return shown ?? null;
    const stored = await getMessage(messageId);
    return stored?.chatId === chatId ? stored : null;
  }

  /** A change that depends on the message as it is: the next one waits until it is made. */
  const changeFound = (
    chatId: string,
    messageId: string,
    work: (message: Message) => Promise<void>,
  ): Promise<void> =>
    inTurn(
      locks.changesIn(chatId),
      ifStillShown(async () => {
        // Looked up inside the turn, not before it: of two quick taps on the star, the second must
        // see what the first one made, or both would set the same value.
        const message = await findMessage(chatId, messageId);
        if (message) await work(message);
      }),
    );

  return {
    toggleStar: (chatId, messageId) =>
      changeFound(chatId, messageId, (message) => {
        const starred = !message.starred;
        return storeThenShow(
          () => setMessageStarred(messageId, starred),
          () => change(chatId, messageId, () => ({ starred })),
        );
      }),

    togglePin: (chatId, messageId) =>
      changeFound(chatId, messageId, (message) => {
        const pinned = !message.pinned;
        return storeThenShow(
          async () => {
            // The old pin goes before the new one is set, so that the chat doesn't have two in
            // between. The message itself is skipped here, since the last write sets its flag
            // anyway.
            const other = await getPinnedMessage(chatId);
            if (other && other.id !== messageId) await setMessagePinned(other.id, false);
            await setMessagePinned(messageId, pinned);
          },
          () => set((state) => showPinned(state, message, pinned)),
        );
      }),

    toggleReaction: (chatId, messageId, emoji, reactorId = "self") =>
      changeFound(chatId, messageId, (message) => {
        const reactions = withReaction(message.reactions, emoji, reactorId);
        return storeThenShow(
          () => setMessageReactions(messageId, reactions),
          () => change(chatId, messageId, () => ({ reactions })),
        );
      }),

    updateDelivery: (chatId, messageId, status) =>
      storeThenShow(
        () => advanceMessageDelivery(messageId, status),
        () => get().showDelivery(chatId, messageId, status),
      ),

    // Starts from the status in memory, where a missing one counts as "sent".
    showDelivery: (chatId, messageId, status) =>
      change(chatId, messageId, ({ deliveryStatus = "sent" }) => ({
        deliveryStatus: nextDeliveryStatus(deliveryStatus, status),
      })),

    // The preview needs the time too: `pruneExpired` finds outdated previews by it.
    showExpiry: (chatId, messageId, expiresAt) =>
      set((state) => changeWithPreview(state, chatId, messageId, { expiresAt })),

    setLifetime: (chatId, messageId, lifetimeMs) =>
      storeThenShow(
        () => setMessageLifetime(messageId, lifetimeMs),
        () => change(chatId, messageId, () => ({ lifetimeMs })),
      ),

    // A file may be ready only after the message was deleted. The check keeps it from coming back
    // in memory; the same holds for attachments.
    setMediaUri: (chatId, messageId, mediaUri) =>
      storeThenShow(
        () => updateMessageMediaUri(messageId, mediaUri),
        () => change(chatId, messageId, ({ deleted }) => (deleted ? {} : { mediaUri })),
      ),

    setAttachments: (chatId, messageId, attachments) =>
      storeThenShow(
        () => updateMessageAttachments(messageId, attachments),
        () =>
          change(chatId, messageId, ({ deleted }) =>
            deleted ? {} : { attachments: [...attachments] },
          ),
      ),

    softDelete: (chatId, messageId) =>
      storeThenShow(
        () => setMessageDeleted(messageId),
        () => set((state) => changeWithPreview(state, chatId, messageId, DELETED)),
      ),

    remoteDelete: async (chatId, messageId, senderId) => {
      if (isDuress()) return;
      const isStillShown = rememberShownData();
      // The database decides whether this sender may delete the message. Its answer is needed
      // before anything is shown, which is why this doesn't go through `storeThenShow`.
      const isDeleted = await setRemoteMessageDeleted(messageId, chatId, senderId);
      if (!isDeleted || !isStillShown()) return;
      set((state) => ({
        ...changeWithPreview(state, chatId, messageId, DELETED),
        deletions: state.deletions + 1,
      }));
      // unknown in an app that was woken for this
      if (get().unreadCounts[chatId] !== 0) {
        // The deleted message may have been an unread one, so the counts are read again. A failure
        // here is ignored, because the deletion itself is done.
        await get()
          .loadAllUnreads()
          .catch(() => {});
      }
    },
  };
};
