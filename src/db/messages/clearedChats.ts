import type { SqliteConnection } from "@/platform/sqlite/types";

/**
 * A long chat takes a while to delete. Its messages are out of sight at once, and go in steps while
 * others use the database, after a restart too.
 *
 * `up_to` is the place of the last one. That row goes last: as long as it is there, no new message
 * of the chat gets a place before it.
 */
export const CLEARED_CHATS = `
CREATE TABLE IF NOT EXISTS cleared_chats (
  chat_id TEXT PRIMARY KEY,
  up_to INTEGER NOT NULL
) WITHOUT ROWID;`;

/** Of a row of `messages`. */
export const IS_CLEARED = `EXISTS (SELECT 1 FROM cleared_chats cleared
  WHERE cleared.chat_id = messages.chat_id AND cleared.up_to >= messages.rowid)`;

export async function hideMessages(db: SqliteConnection, chatId: string): Promise<void> {
  await db.run(
    `INSERT INTO cleared_chats (chat_id, up_to)
     SELECT chat_id, max(rowid) FROM messages WHERE chat_id = ? GROUP BY chat_id
     ON CONFLICT (chat_id) DO UPDATE SET up_to = excluded.up_to`,
    [chatId],
  );
}

/** Deletes up to `limit` rows. False when no chat has any left. */
export async function deleteClearedRows(db: SqliteConnection, limit: number): Promise<boolean> {
  const chat = await db.first<{ chat_id: string; up_to: number }>(
    "SELECT chat_id, up_to FROM cleared_chats LIMIT 1",
  );
  if (!chat) return false;
  const values = [chat.chat_id, chat.up_to];
  const { changes } = await db.run(
    `DELETE FROM messages WHERE rowid IN
       (SELECT rowid FROM messages WHERE chat_id = ? AND rowid < ? LIMIT ${limit})`,
    values,
  );
  if (changes < limit) {
    await db.run("DELETE FROM messages WHERE chat_id = ? AND rowid = ?", values);
    await db.run("DELETE FROM cleared_chats WHERE chat_id = ? AND up_to = ?", values);
  }
  return true;
}
