import { loadWholeChat, ProfileChangedError } from "@/db/local";
import type { Message } from "@/types/message";
import { useContacts } from "../contacts";
import { useGroups } from "../groups";
import { useMessages } from "../messages";
import { isDuress, rememberShownData } from "../shownData";

const readChat = (chatId: string): Promise<Message[]> =>
  isDuress() ? useMessages.getState().loadChat(chatId) : loadWholeChat(chatId);

/** Reads the chats that leave the phone in a file: those that are shown, be they the decoy's. */
export function chatReader() {
  const isStillShown = rememberShownData();
  const failed = new Set<string>();
  return {
    /** Oldest first. Never fails: see `finish`. */
    read: async (chatId: string): Promise<Message[]> => {
      try {
        if (isStillShown()) return await readChat(chatId);
      } catch {
        failed.add(chatId);
      }
      return [];
    },
    /** The names of the chats that couldn't be read. Fails when other data are shown by now. */
    finish(): string[] {
      if (!isStillShown()) throw new ProfileChangedError();
      const contacts = useContacts.getState().contacts.filter((one) => failed.has(one.orvelId));
      const groups = useGroups.getState().groups.filter((one) => failed.has(one.id));
      return [...contacts, ...groups].map(({ name }) => name);
    },
  };
}
