import { getOrCreateDecoyBlob } from "@/db/decoyData";
import { loadMessagePage, searchMessages, textForSearch } from "@/db/local";
import { pause } from "@/platform/time/pause";
import { isViewOnce } from "@/types/markers";
import type { Message } from "@/types/message";
import { isDuress, readToShow, rememberShownData } from "../shownData";
import type { ActionsCreator } from "./state";

export interface SearchActions {
  /**
   * In all chats, the newest messages first. See `searchMessages`. The signal ends a search that
   * nobody waits for any more.
   */
  search(query: string, signal?: AbortSignal): Promise<Message[]>;
  /**
   * Everything in one chat that holds the text as it is typed, oldest first, also what isn't loaded:
   * `loadAround` shows it in its place.
   */
  searchChat(chatId: string, text: string, signal?: AbortSignal): Promise<Message[]>;
  /** The same among the first ones that came after this one. */
  searchNewer(
    chatId: string,
    text: string,
    after: Pick<Message, "id" | "createdAt">,
  ): Promise<Message[]>;
}

const STEP = 250;

/** `text` in lower case. */
const holds =
  (text: string, textOf: (message: Message) => string | null = ({ body }) => body) =>
  (message: Message): boolean =>
    !message.deleted &&
    !isViewOnce(message) && // whoever looks for its words would know them
    (textOf(message)?.toLowerCase().includes(text) ?? false);

export const searchActions: ActionsCreator<SearchActions> = (_set, get) => ({
  search: async (query, signal) => {
    const wanted = query.trim().toLowerCase();
    if (!wanted) return [];
    if (isDuress()) {
      const { contacts } = await getOrCreateDecoyBlob();
      const load = () => Promise.all(contacts.map(({ orvelId }) => get().loadChat(orvelId)));
      if (!(await readToShow(load))) return [];
      const all = Object.values(get().byChat).flat(); // also of groups that were made there
      return all.filter(holds(wanted, textForSearch)).sort((a, b) => b.createdAt - a.createdAt);
    }
    return (await readToShow(() => searchMessages(wanted, { signal }))) ?? [];
  },

  searchChat: async (chatId, text, signal) => {
    const isWanted = holds(text.toLowerCase());
    if (isDuress()) return (await get().loadChat(chatId)).filter(isWanted);
    const isStillShown = rememberShownData();
    const found = new Map<string, Message>();
    let before: Message | undefined;
    do {
      const page = await readToShow(() => loadMessagePage(chatId, { before, limit: STEP }));
      if (!page) return [];
      for (const message of page.filter(isWanted)) found.set(message.id, message);
      before = page.length === STEP ? page.at(-1) : undefined;
      await pause(); // others want the thread and the database too
      if (!isStillShown() || signal?.aborted) return [];
    } while (before);
    return [...found.values()].reverse();
  },

  searchNewer: async (chatId, text, after) => {
    const isWanted = holds(text.toLowerCase());
    if (isDuress()) return [];
    const newer = (await readToShow(() => loadMessagePage(chatId, { after, limit: STEP }))) ?? [];
    return newer.reverse().filter(isWanted);
  },
});
