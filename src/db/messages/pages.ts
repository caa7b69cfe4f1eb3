import { expiryClock, hasExpired } from "@/net/expiryClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import type { Message, MessagePreview } from "@/types/message";
import { withDb } from "../core";
import { PREVIEW_COLUMNS } from "./chatPreviews";
import {
  AFTER_NEWEST,
  IS_NEWER,
  IS_OLDER,
  isShown,
  type MessageKey,
  type MessageRow,
  NEWEST_FIRST,
  openMessageBody,
  readMessageRows,
  toMessage,
  toMessages,
} from "./rows";

/**
 * What a chat list and an open chat read, whatever the number of stored messages. Messages whose
 * time has passed are left out, and only the bodies of what is returned are opened.
 */

export const MESSAGE_PAGE_SIZE = 50;

const readOlder = (
  db: SqliteConnection,
  chatId: string,
  { createdAt, id }: MessageKey,
  limit: number,
): Promise<MessageRow[]> =>
  readMessageRows(
    db,
    `chat_id = ? AND ${IS_OLDER} AND ${isShown()} ORDER BY ${NEWEST_FIRST} LIMIT ?`,
    [chatId, createdAt, id, limit],
  );

/** Newest first, as `readOlder`. */
const readNewer = async (
  db: SqliteConnection,
  chatId: string,
  { createdAt, id }: MessageKey,
  limit: number,
): Promise<MessageRow[]> => {
  const rows = await readMessageRows(
    db,
    `chat_id = ? AND ${IS_NEWER} AND ${isShown()} ORDER BY created_at, rowid LIMIT ?`,
    [chatId, createdAt, id, limit],
  );
  return rows.reverse();
};

interface PageChoice {
  before?: MessageKey;
  after?: MessageKey;
  limit?: number;
}

const readPage = (
  db: SqliteConnection,
  chatId: string,
  { before, after, limit = MESSAGE_PAGE_SIZE }: PageChoice,
): Promise<MessageRow[]> =>
  after
    ? readNewer(db, chatId, after, limit)
    : readOlder(db, chatId, before ?? AFTER_NEWEST, limit);

/**
 * One page, newest first: the newest one, the one next to `before` (older) or the one next to
 * `after` (newer). A page shorter than `limit` is the last one in its direction.
 */
export const loadMessagePage = (chatId: string, choice: PageChoice = {}): Promise<Message[]> =>
  withDb(async (db) => toMessages(await readPage(db, chatId, choice)));

export interface PageToShow {
  /** Newest first. */
  messages: Message[];
  /** What they answer, where it isn't among them. */
  answered: Message[];
}

/** Of the chat itself: a peer can name any message. "+": found by id, not by reading the whole chat. */
const readMessagesOf = (
  db: SqliteConnection,
  chatId: string,
  ids: readonly string[],
): Promise<MessageRow[]> =>
  readMessageRows(db, `id IN (SELECT value FROM json_each(?)) AND +chat_id = ? AND ${isShown()}`, [
    JSON.stringify(ids),
    chatId,
  ]);

async function toPage(
  db: SqliteConnection,
  chatId: string,
  rows: readonly MessageRow[],
): Promise<PageToShow> {
  const ids = new Set(rows.map(({ id }) => id));
  const missing = rows.flatMap(({ reply_to_id }) =>
    reply_to_id && !ids.has(reply_to_id) ? [reply_to_id] : [],
  );
  const answered = missing.length > 0 ? await readMessagesOf(db, chatId, missing) : [];
  return { messages: await toMessages(rows), answered: await toMessages(answered) };
}

/** See `loadMessagePage`. */
export const loadPageToShow = (chatId: string, choice: PageChoice = {}): Promise<PageToShow> =>
  withDb(async (db) => toPage(db, chatId, await readPage(db, chatId, choice)));

export const loadMessagesOf = (chatId: string, ids: readonly string[]): Promise<Message[]> =>
  withDb(async (db) => toMessages(await readMessagesOf(db, chatId, ids)));

/** Of these messages the ids of those that haven't been deleted, and haven't expired. */
export const findReadable = (ids: readonly string[]): Promise<string[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: string }>(
      `SELECT id FROM messages
       WHERE id IN (SELECT value FROM json_each(?)) AND deleted = 0 AND ${isShown()}`,
      [JSON.stringify(ids)],
    );
    return rows.map(({ id }) => id);
  });

/** The page with the message in its middle; empty when the chat has no such message. */
export const loadMessagesAround = (
  chatId: string,
  messageId: string,
  limit = MESSAGE_PAGE_SIZE,
): Promise<PageToShow> =>
  withDb(async (db) => {
    const [row] = await readMessageRows(db, `id = ? AND chat_id = ? AND ${isShown()}`, [
      messageId,
      chatId,
    ]);
    if (!row) return { messages: [], answered: [] };
    const key = { createdAt: row.created_at, id: row.id };
    const newer = await readNewer(db, chatId, key, Math.floor((limit - 1) / 2));
    const older = await readOlder(db, chatId, key, limit - 1 - newer.length);
    return toPage(db, chatId, [...newer, row, ...older]);
  });

type PreviewRow = Pick<
  MessageRow,
  | "id"
  | "chat_id"
  | "direction"
  | "body"
  | "created_at"
  | "type"
  | "deleted"
  | "expires_at"
  | "sender_id"
>;

async function toPreview(row: PreviewRow): Promise<MessagePreview> {
  return {
    id: row.id,
    chatId: row.chat_id,
    direction: row.direction,
    body: row.deleted === 1 ? "" : await openMessageBody(row.body),
    createdAt: row.created_at,
    type: row.type ?? undefined,
    deleted: row.deleted === 1,
    expiresAt: row.expires_at,
    senderId: row.sender_id,
  };
}

const readNewest = (db: SqliteConnection, chatId: string): Promise<PreviewRow | null> =>
  db.first<PreviewRow>(
    `SELECT ${PREVIEW_COLUMNS} FROM messages WHERE chat_id = ? AND ${isShown()}
     ORDER BY ${NEWEST_FIRST} LIMIT 1`,
    [chatId],
  );

export const lastMessageByChat = (chatId: string): Promise<MessagePreview | null> =>
  withDb(async (db) => {
    const row = await readNewest(db, chatId);
    return row && toPreview(row);
  });

/** The newest message of every chat, by chat id. */
export const loadChatPreviews = (): Promise<Record<string, MessagePreview>> =>
  withDb(async (db) => {
    const clock = expiryClock();
    const previews: Record<string, MessagePreview> = {};
    const stored = await db.all<PreviewRow & { is_cleared: number }>(
      `SELECT ${PREVIEW_COLUMNS}, chat_id IN (SELECT chat_id FROM cleared_chats) AS is_cleared
       FROM chat_previews`,
    );
    for (const newest of stored) {
      const { expires_at: expiresAt, created_at: createdAt } = newest;
      const isGone = newest.is_cleared === 1 || hasExpired({ expiresAt, createdAt }, clock);
      const row = isGone ? await readNewest(db, newest.chat_id) : newest;
      if (row) previews[row.chat_id] = await toPreview(row);
    }
    return previews;
  });

/** The newest pinned message of a chat. */
export const getPinnedMessage = (chatId: string): Promise<Message | null> =>
  withDb(async (db) => {
    const [row] = await readMessageRows(
      db,
      `pinned = 1 AND chat_id = ? AND ${isShown()} ORDER BY ${NEWEST_FIRST} LIMIT 1`,
      [chatId],
    );
    return row ? toMessage(row) : null;
  });

/** The newest pinned message of every chat that has one, by chat id. */
export const loadPinnedMessages = (): Promise<Record<string, Message>> =>
  withDb(async (db) => {
    const rows = await readMessageRows(
      db,
      `pinned = 1 AND ${isShown()} ORDER BY chat_id, created_at, rowid`,
    );
    const newest = new Map(rows.map((row) => [row.chat_id, row]));
    const messages = await toMessages([...newest.values()]);
    return Object.fromEntries(messages.map((message) => [message.chatId, message]));
  });
