/*
 * Holds in memory who is typing; each change makes a new record and keeps the entries of other
 * contacts.
 */
import { create } from "zustand";

interface TypingState {
  /** By Orvel ID; missing: not typing. */
  typing: Record<string, boolean>;
  setTyping(contactId: string, isTyping: boolean): void;
}

export const useTyping = create<TypingState>()((set) => ({
  typing: {},
  setTyping: (contactId, isTyping) =>
    set(({ typing }) => ({ typing: { ...typing, [contactId]: isTyping } })),
}));
