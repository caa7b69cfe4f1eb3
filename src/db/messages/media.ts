import type { SqliteConnection } from "@/platform/sqlite/types";
import { deleteMediaFilesFor } from "@/utils/mediaPaths";
import { type MediaColumns, mediaUrisOfRows, unusedMedia } from "./mediaUses";

/** The media files behind message rows. Rows go first, their files after the database work. */

/** Never fails. */
export const wipeMediaFiles = async (references: readonly string[]): Promise<void> => {
  if (references.length > 0) await deleteMediaFilesFor(references).catch(() => {});
};

export const mediaOfMessages = async (
  db: SqliteConnection,
  condition: string,
  values: readonly (string | number)[],
): Promise<string[]> =>
  mediaUrisOfRows(
    await db.all<MediaColumns>(
      `SELECT media_uri, attachments FROM messages
       WHERE ${condition} AND (media_uri IS NOT NULL OR attachments IS NOT NULL)`,
      values,
    ),
  );

/** Answers the media references that no message is left for, for `wipeMediaFiles`. */
export async function deleteMessageRows(
  db: SqliteConnection,
  condition: string,
  values: readonly (string | number)[],
): Promise<string[]> {
  const deleted = await db.all<MediaColumns>(
    `DELETE FROM messages WHERE ${condition} RETURNING media_uri, attachments`,
    values,
  );
  return unusedMedia(db, await mediaUrisOfRows(deleted));
}

/** The part of `deleteExpiredMessages` that runs on an open connection. */
export const deleteExpiredRows = (db: SqliteConnection, now: number): Promise<string[]> =>
  deleteMessageRows(db, "expires_at <= ?", [now]);
