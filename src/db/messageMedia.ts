import type { SqliteConnection } from "@/platform/sqlite.types";
import { isRecord, isText, parseList } from "@/utils/json";
import { deleteMediaFilesFor } from "@/utils/mediaPaths";
import { decryptSecretOrNull } from "./fieldEnvelope";

/** The media files behind message rows. Rows go first, their files after the database work. */

type MediaColumns = { media_uri: string | null; attachments: string | null };

export async function mediaUrisOfRows(rows: readonly MediaColumns[]): Promise<string[]> {
  const references: unknown[] = [];
  for (const { media_uri, attachments } of rows) {
    references.push(await decryptSecretOrNull(media_uri));
    references.push(...(parseList(attachments, isRecord) ?? []).map(({ uri }) => uri));
  }
  return references.filter((reference) => isText(reference) && reference !== "") as string[];
}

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

/** Answers the media references of the deleted rows, for `wipeMediaFiles`. */
export async function deleteMessageRows(
  db: SqliteConnection,
  condition: string,
  values: readonly (string | number)[],
): Promise<string[]> {
  return mediaUrisOfRows(
    await db.all<MediaColumns>(
      `DELETE FROM messages WHERE ${condition} RETURNING media_uri, attachments`,
      values,
    ),
  );
}

/** The part of `deleteExpiredMessages` that runs on an open connection. */
export const deleteExpiredRows = (db: SqliteConnection, now: number): Promise<string[]> =>
  deleteMessageRows(db, "expires_at <= ?", [now]);
