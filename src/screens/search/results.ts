import { textForSearch } from "@/db/local";
import { bubbleKind } from "@/screens/chats/bubble/kind";
import { acquaintances, findPeople } from "@/screens/contacts/people";
import type { Contact } from "@/types/contact";
import type { Group } from "@/types/group";
import type { Message } from "@/types/message";

/** Where a message was found. Of a chat that is neither with a contact nor a group only the id is known. */
interface FoundChat {
  name: string;
  color?: string;
  avatarImage?: string | null;
  /** Of the picture that stands for it, which is the same wherever it is shown. */
  seed: string;
  contact?: Contact;
  group?: Group;
}

export interface FoundMessage {
  kind: "message" | "file";
  message: Message;
  text: string;
  chat: FoundChat;
}

export type SearchResult =
  { kind: "person"; contact: Contact } | { kind: "group"; group: Group } | FoundMessage;

export const FILTERS = ["all", "messages", "files", "people", "groups"] as const;
export type SearchFilter = (typeof FILTERS)[number];

const FILTER_OF = {
  person: "people",
  group: "groups",
  message: "messages",
  file: "files",
} as const satisfies Record<SearchResult["kind"], SearchFilter>;

interface Searched {
  contacts: readonly Contact[];
  groups: readonly Group[];
}

/** People first, then groups. Without a query all of them. */
export function findNames({ contacts, groups }: Searched, query: string): SearchResult[] {
  const wanted = query.trim().toLowerCase();
  return [
    ...acquaintances(findPeople(contacts, query)).map(
      (contact) => ({ kind: "person", contact }) as const,
    ),
    ...groups
      .filter(({ name }) => name.toLowerCase().includes(wanted))
      .map((group) => ({ kind: "group", group }) as const),
  ];
}

const isFile = ({ type, body, attachments }: Message): boolean =>
  type === "file" ||
  body.startsWith("[file:") ||
  (attachments?.some((attachment) => attachment.type === "file") ?? false);

/** A contact that was passed on is searched as it is sent, but shown as a person. */
function textOf(message: Message): string | null {
  const bubble = bubbleKind(message);
  return bubble.kind === "contact" ? `👤 ${bubble.name} · ${bubble.id}` : textForSearch(message);
}

/** Messages and files, with their chats, in the order of the hits. */
export function describeHits(
  { contacts, groups }: Searched,
  hits: readonly Message[],
): SearchResult[] {
  if (hits.length === 0) return [];
  const chats = new Map<string, FoundChat>();
  for (const group of groups) {
    const { id, name, avatarColor: color, avatarImage } = group;
    chats.set(id, { name, color, avatarImage, seed: id, group });
  }
  for (const contact of contacts) {
    const { orvelId, name, color, avatarImage, publicKeyB64 } = contact;
    chats.set(orvelId, { name, color, avatarImage, seed: publicKeyB64 || orvelId, contact });
  }
  return hits.flatMap((message): SearchResult[] => {
    const text = textOf(message);
    if (!text) return [];
    const chat = chats.get(message.chatId) ?? { name: message.chatId, seed: message.chatId };
    return [{ kind: isFile(message) ? "file" : "message", message, text, chat }];
  });
}

export const fitsFilter = ({ kind }: SearchResult, filter: SearchFilter): boolean =>
  filter === "all" || FILTER_OF[kind] === filter;

export function keyOf(result: SearchResult): string {
  if (result.kind === "person") return `person ${result.contact.orvelId}`;
  if (result.kind === "group") return `group ${result.group.id}`;
  return `message ${result.message.id}`;
}

/** A text in three parts, the middle one of which is what was searched for. */
export interface Excerpt {
  before: string;
  match: string;
  after: string;
}

/** About what the first line of a result holds. */
const MAX_BEFORE = 30;
const MAX_AFTER = 200;

/** Of a long text the part around the first match, which would otherwise stay out of sight. */
export function excerptOf(body: string, query: string): Excerpt {
  const text = body.replace(/\s+/g, " ");
  const wanted = query.trim().toLowerCase();
  const lowered = text.toLowerCase();
  // Some letters become two of them, and what follows stands elsewhere.
  const at = wanted && lowered.length === text.length ? lowered.indexOf(wanted) : -1;
  if (at < 0) return { before: text.slice(0, MAX_AFTER), match: "", after: "" };
  const end = at + wanted.length;
  const isCut = at > MAX_BEFORE * 2;
  return {
    before: isCut ? `…${text.slice(at - MAX_BEFORE, at)}` : text.slice(0, at),
    match: text.slice(at, end),
    after: text.slice(end, end + MAX_AFTER),
  };
}
