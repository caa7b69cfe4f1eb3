import type { SqliteConnection } from "@/platform/sqlite/types";

/** An older version only had a number for each chat: that of its newest received messages. */
export async function takeOverUnreadCounts(db: SqliteConnection): Promise<void> {
  if (!(await db.first("SELECT 1 FROM chat_state WHERE unread_count > 0 LIMIT 1"))) return;
  await db.execute(`
    UPDATE messages SET unread = 1 WHERE rowid IN (
      SELECT place FROM (
        SELECT messages.rowid AS place, unread_count, row_number() OVER (
          PARTITION BY chat_id ORDER BY created_at DESC, messages.rowid DESC) AS number
        FROM messages JOIN chat_state USING (chat_id)
        WHERE unread_count > 0 AND direction = 'in')
      WHERE number <= unread_count);
    UPDATE chat_state SET unread_count = 0;`);
}
