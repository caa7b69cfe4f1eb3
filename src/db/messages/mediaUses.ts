import type { SqliteConnection } from "@/platform/sqlite/types";
import { pause } from "@/platform/time/pause";
import type { Message } from "@/types/message";
import { isRecord, isText, parseList } from "@/utils/json";
import { mediaFileName } from "@/utils/mediaPaths";
import { inTransaction } from "../connection/transaction";
import { decryptSecretOrNull } from "../fieldEnvelope";

/**
 * Which messages show which media file: a forwarded picture is one file for several. The references
 * in the rows are sealed, so the names of the files stand here once more. One that no message shows
 * any more, whatever has changed or deleted the last of them, is noted with that very change. It
 * stays so until the file is gone: neither a failure nor the end of the process keeps one for ever.
 */

const TABLES = `
CREATE TABLE IF NOT EXISTS media_uses (
  file TEXT NOT NULL,
  message_id TEXT NOT NULL,
  PRIMARY KEY (file, message_id)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS idx_media_uses_message ON media_uses (message_id);
CREATE TABLE IF NOT EXISTS left_media (
  file TEXT PRIMARY KEY,
  tried_at INTEGER
) WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS media_left AFTER DELETE ON media_uses
WHEN NOT EXISTS (SELECT 1 FROM media_uses WHERE file = OLD.file) BEGIN
  INSERT INTO left_media (file) VALUES (OLD.file) ON CONFLICT (file) DO UPDATE SET tried_at = NULL;
END;
CREATE TRIGGER IF NOT EXISTS media_taken AFTER INSERT ON media_uses BEGIN
  DELETE FROM left_media WHERE file = NEW.file;
END;`;

/** Made last: where they are, the table is complete. */
const endUses = (name: string, event: string): string => `
CREATE TRIGGER IF NOT EXISTS ${name} AFTER ${event} ON messages BEGIN
  DELETE FROM media_uses WHERE message_id = OLD.id;
END;`;
const LAST_TRIGGER = "media_uses_changed";
const TRIGGERS =
  endUses("media_uses_deleted", "DELETE") +
  endUses(LAST_TRIGGER, "UPDATE OF media_uri, attachments");

/** Until the database is opened, which looks at all messages once more. */
export const STOP_FOLLOWING_MEDIA = `DROP TRIGGER IF EXISTS ${LAST_TRIGGER}`;

const ROWS_A_STEP = 200;

type MediaColumns = { media_uri: string | null; attachments: string | null };
type MediaRow = MediaColumns & { id: string };

async function mediaUrisOfRows(rows: readonly MediaColumns[], key?: Uint8Array): Promise<string[]> {
  const references: unknown[] = [];
  for (const { media_uri, attachments } of rows) {
    references.push(await decryptSecretOrNull(media_uri, key));
    references.push(...(parseList(attachments, isRecord) ?? []).map(({ uri }) => uri));
  }
  return references.filter(isText).filter((reference) => reference !== "");
}

export const fileNamesOf = (references: readonly string[]): string[] =>
  references.map(mediaFileName).filter((name) => name !== null);

async function note(
  db: SqliteConnection,
  messageId: string,
  references: readonly string[],
): Promise<void> {
  const names = fileNamesOf(references);
  if (names.length === 0) return;
  await db.run(
    "INSERT OR IGNORE INTO media_uses (file, message_id) SELECT value, ? FROM json_each(?)",
    [messageId, JSON.stringify(names)],
  );
}

/** Part of the transaction that stores the message. */
export const noteMediaUses = (
  db: SqliteConnection,
  { id, mediaUri, attachments }: Pick<Message, "id" | "mediaUri" | "attachments">,
): Promise<void> =>
  note(db, id, [...(mediaUri ? [mediaUri] : []), ...(attachments ?? []).map(({ uri }) => uri)]);

const noteRow = async (db: SqliteConnection, row: MediaRow, key?: Uint8Array): Promise<void> =>
  note(db, row.id, await mediaUrisOfRows([row], key));

/** Part of each transaction that changes a message's media. */
export async function noteStoredMedia(db: SqliteConnection, messageId: string): Promise<void> {
  const row = await db.first<MediaRow>(
    "SELECT id, media_uri, attachments FROM messages WHERE id = ?",
    [messageId],
  );
  if (row) await noteRow(db, row);
}

/** In place of what a channel's posts have shown until now: it goes as if a message had shown it. */
export async function noteFeedMedia(
  db: SqliteConnection,
  channelId: string,
  references: readonly string[],
): Promise<void> {
  const place = `channel ${channelId}`; // no message has such an id
  await db.run(
    `DELETE FROM media_uses
     WHERE message_id = ? AND file NOT IN (SELECT value FROM json_each(?))`,
    [place, JSON.stringify(fileNamesOf(references))],
  );
  await note(db, place, references);
}

/** For files that came by another way than a message's change. `triedAt`: they have to wait. */
export async function noteLeftMedia(
  db: SqliteConnection,
  names: readonly string[],
  triedAt: number | null = null,
): Promise<void> {
  await db.run(
    `INSERT INTO left_media (file, tried_at) SELECT value, ? FROM json_each(?)
     WHERE value NOT IN (SELECT file FROM media_uses) ON CONFLICT DO NOTHING`,
    [triedAt, JSON.stringify(names)],
  );
}

/** The names of the files that a message shows. */
export async function mediaOfMessage(db: SqliteConnection, messageId: string): Promise<string[]> {
  const rows = await db.all<{ file: string }>("SELECT file FROM media_uses WHERE message_id = ?", [
    messageId,
  ]);
  return rows.map(({ file }) => file);
}

/**
 * Makes the tables, and fills the first one for messages that are older than it, in steps that can be
 * repeated. Before anything is deleted. `key`: of a database that isn't the active profile's.
 */
export async function prepareMediaUses(db: SqliteConnection, key?: Uint8Array): Promise<void> {
  await db.execute(TABLES);
  if (await db.first("SELECT 1 FROM sqlite_master WHERE name = ?", [LAST_TRIGGER])) return;
  for (let place = Number.MIN_SAFE_INTEGER; ; await pause()) {
    const rows = await db.all<MediaRow & { place: number }>(
      `SELECT rowid AS place, id, media_uri, attachments FROM messages
       WHERE rowid > ? AND (media_uri IS NOT NULL OR attachments IS NOT NULL)
       ORDER BY rowid LIMIT ${ROWS_A_STEP}`,
      [place],
    );
    const last = rows.at(-1);
    if (!last) break;
    await inTransaction(db, async () => {
      for (const row of rows) await noteRow(db, row, key);
    });
    place = last.place;
  }
  await db.execute(TRIGGERS);
}
