import { create } from "zustand";
import type { Message } from "@/types/message";
import { arrivalActions } from "./messages/arrivals";
import { changeActions } from "./messages/changes";
import { chatActions } from "./messages/chats";
import { expiryActions } from "./messages/expiry";
import { pageActions } from "./messages/pages";
import { searchActions } from "./messages/search";
import { INITIAL_DATA, type MessagesData, type MessagesState } from "./messages/state";

export { showHiddenChat } from "./messages/arrivals";
export { asSent, endOf } from "./messages/state";

/**
 * The chats of the active profile, as far as screens show them. The database is written first;
 * memory changes after it. In duress mode only the decoy's data are shown and changed.
 */
export const useMessages = create<MessagesState>()((...store) => ({
  ...INITIAL_DATA,
  ...pageActions(...store),
  ...arrivalActions(...store),
  ...changeActions(...store),
  ...expiryActions(...store),
  ...chatActions(...store),
  ...searchActions(...store),
}));

/** For another profile, or none. */
export const resetMessages = (): void => useMessages.setState(INITIAL_DATA);

/** For messages that were stored behind its back: each chat is read anew when it is opened. */
export const forgetLoadedChats = (): void =>
  useMessages.setState({ byChat: {}, aside: {}, loadedChats: {}, hasOlder: {}, hasNewer: {} });

const NO_MESSAGES: readonly Message[] = [];

/** A selector: `useMessages(messagesOf(chatId))` is drawn anew for this chat alone. */
export const messagesOf =
  (chatId: string) =>
  ({ byChat }: Pick<MessagesData, "byChat">): readonly Message[] =>
    byChat[chatId] ?? NO_MESSAGES;
