import { loadContacts, loadGroups, loadWholeChat, ProfileChangedError } from "@/db/local";
import { TimeLimitError, withTimeLimit } from "@/platform/time/timeLimit";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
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

/** As they are stored: a list that couldn't be read would leave everybody out, and nobody would notice. */
export const readPeople = (): Promise<{ contacts: Contact[]; groups: Group[] }> =>
  withTimeLimit(CHAT_LIMIT_MS, "the storage hangs", async () => {
    if (!isDuress()) return { contacts: await loadContacts(), groups: await loadGroups() };
    return { contacts: useContacts.getState().contacts, groups: useGroups.getState().groups };
  });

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
      const { groups } = useGroups.getState();
      const nameOf = (id: string) =>
        (useContacts.getState().get(id) ?? groups.find((one) => one.id === id))?.name ?? id;
      return [...failed].map(nameOf);
    },
  };
}
