import { withDb } from "../core";
import { isShown } from "./rows";

/**
 * Which messages haven't been read is noted with each of them: one that disappears, or that its author
 * deletes, takes no part in the count any more, whatever has removed it.
 */

const isUnread = (): string => `unread = 1 AND deleted = 0 AND ${isShown()}`;

export interface Unread {
  count: number;
  /** Of the oldest one. */
  firstId: string;
}

type UnreadRow = { chat_id: string; count: number; id: string };

/** By chat id, without those that have none, and without people who are blocked. */
export const getAllUnread = (): Promise<Record<string, Unread>> =>
  withDb(async (db) => {
    const rows = await db.all<UnreadRow>(
      `SELECT chat_id, count(*) AS count, id, min(created_at) FROM messages
       WHERE ${isUnread()} AND chat_id NOT IN (SELECT orvel_id FROM contacts WHERE blocked = 1)
       GROUP BY chat_id`,
    );
    return Object.fromEntries(
      rows.map(({ chat_id, count, id }) => [chat_id, { count, firstId: id }]),
    );
  });

export async function getAllUnreadCounts(): Promise<Record<string, number>> {
  const unread = Object.entries(await getAllUnread());
  return Object.fromEntries(unread.map(([chatId, { count }]) => [chatId, count]));
}

/** Of all messages of the chat from the oldest unread one on. */
export const countSinceUnread = (chatId: string): Promise<number> =>
  withDb(async (db) => {
    const row = await db.first<{ count: number }>(
      `SELECT count(*) AS count FROM messages WHERE chat_id = ?1 AND created_at >=
         (SELECT min(created_at) FROM messages WHERE chat_id = ?1 AND ${isUnread()})`,
      [chatId],
    );
    return row?.count ?? 0;
  });

export const markUnread = (messageId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE messages SET unread = 1 WHERE id = ?", [messageId]);
  });

export const resetUnread = (chatId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE messages SET unread = 0 WHERE chat_id = ? AND unread = 1", [chatId]);
  });

/** Whether one expires by then, and isn't deleted yet. */
export const hasExpiredUnread = (by: number): Promise<boolean> =>
  withDb(async (db) => {
    const expired = "SELECT 1 FROM messages WHERE expires_at <= ? AND unread = 1 LIMIT 1";
    return (await db.first(expired, [by])) !== null;
  });
