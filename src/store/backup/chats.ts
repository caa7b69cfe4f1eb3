import { loadWholeChat, ProfileChangedError } from "@/db/local";
import { TimeLimitError, withTimeLimit } from "@/platform/time/timeLimit";
import type { KeptMessage } from "@/types/message";
import { useContacts } from "../contacts";
import { useGroups } from "../groups";
import { useMessages } from "../messages";
import { isDuress, rememberShownData } from "../shownData";

/** Far longer than the longest chat takes on a slow phone. */
const CHAT_LIMIT_MS = 120_000;

const readChat = (chatId: string): Promise<KeptMessage[]> =>
  withTimeLimit(CHAT_LIMIT_MS, "the storage hangs", () =>
    isDuress() ? useMessages.getState().loadChat(chatId) : loadWholeChat(chatId),
  );

/** Reads the chats that leave the phone in a file: those that are shown, be they the decoy's. */
export function chatReader() {
  const isStillShown = rememberShownData();
  const failed = new Set<string>();
  let hangs = false;
  return {
    /** Oldest first. Never fails: see `finish`. */
    read: async (chatId: string): Promise<KeptMessage[]> => {
      try {
        if (!isStillShown()) return [];
        if (!hangs) return await readChat(chatId);
      } catch (error) {
        hangs = error instanceof TimeLimitError; // the next one would wait as long
      }
      failed.add(chatId);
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
