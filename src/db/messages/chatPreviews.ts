import type { SqliteConnection } from "@/platform/sqlite/types";

/**
 * The newest message of every chat once more, side by side. Where they lie among the others each
 * one is on a page of its own, and all of those would have to be decrypted for a chat list. Triggers
 * keep them as the messages are, whoever writes those.
 */

export const PREVIEW_COLUMNS =
  "chat_id, id, direction, body, created_at, type, deleted, expires_at, sender_id";

export const CHAT_PREVIEWS = `
CREATE TABLE IF NOT EXISTS chat_previews (
  chat_id TEXT PRIMARY KEY,
  id TEXT,
  direction TEXT,
  body TEXT,
  created_at INTEGER,
  type TEXT,
  deleted INTEGER,
  expires_at INTEGER,
  sender_id TEXT
) WITHOUT ROWID;`;

const followMessage = (event: string, row: "NEW" | "OLD", name: string): string => `
CREATE TRIGGER IF NOT EXISTS chat_previews_${name} AFTER ${event} BEGIN
  DELETE FROM chat_previews WHERE chat_id = ${row}.chat_id;
  INSERT INTO chat_previews SELECT ${PREVIEW_COLUMNS} FROM messages
    WHERE chat_id = ${row}.chat_id ORDER BY created_at DESC, rowid DESC LIMIT 1;
END;`;

const IS_PREVIEW = "OLD.id = (SELECT id FROM chat_previews WHERE chat_id = OLD.chat_id)";

const TRIGGERS = [
  followMessage("INSERT ON messages", "NEW", "added"),
  followMessage(`UPDATE OF ${PREVIEW_COLUMNS} ON messages`, "NEW", "changed"),
  followMessage(`DELETE ON messages WHEN ${IS_PREVIEW}`, "OLD", "removed"),
].join("\n");

/** Of a table that doesn't have all columns yet. */
const START_ANEW = `
DROP TRIGGER IF EXISTS chat_previews_added;
DROP TRIGGER IF EXISTS chat_previews_changed;
DROP TRIGGER IF EXISTS chat_previews_removed;
DROP TABLE chat_previews;
${CHAT_PREVIEWS}`;

/** Also fills the table of a database that didn't have it. */
export async function followNewestMessages(db: SqliteConnection): Promise<void> {
  const columns = "SELECT 1 FROM pragma_table_info('chat_previews') WHERE name = 'sender_id'";
  if (!(await db.first(columns))) await db.execute(START_ANEW);
  await db.execute(TRIGGERS);
  if (await db.first("SELECT 1 FROM chat_previews LIMIT 1")) return;
  await db.execute(
    `UPDATE messages SET chat_id = chat_id
     WHERE rowid IN (SELECT max(rowid) FROM messages GROUP BY chat_id)`,
  );
}
