import { hasExpiredSql } from "@/net/expiryClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { deleteMediaFilesFor } from "@/utils/mediaPaths";
import { inTransaction } from "../connection/transaction";
import { deleteClearedRows } from "./clearedChats";
import { shownByOtherProfiles } from "./otherProfiles";

/** Messages whose time has passed or whose chat was cleared, and the files that no message shows. */

/** In a transaction each, with room for others in between. */
const ROWS_A_STEP = 500;
const FILES_A_STEP = 100;
/** For the files of a step, and for what other profiles say of them. */
const LIMIT_MS = 3_000;
/** Before a file that couldn't be deleted is tried again. */
const RETRY_MS = 60_000;

/** Runs one step of the work on the database that it belongs to. */
export type RunStep = <T>(step: (db: SqliteConnection) => Promise<T>) => Promise<T>;

/** True when there may be more to delete. */
export async function deleteSomeRows(db: SqliteConnection): Promise<boolean> {
  const hasExpired = hasExpiredSql();
  const any = `SELECT 1 FROM messages WHERE ${hasExpired} UNION ALL SELECT 1 FROM cleared_chats`;
  if (!(await db.first(`${any} LIMIT 1`))) return false;
  return inTransaction(db, async () => {
    // What still waits for the network would keep their texts.
    await db.run(
      `DELETE FROM outbox WHERE bubble_id IN (SELECT id FROM messages WHERE ${hasExpired})`,
    );
    const { changes } = await db.run(
      `DELETE FROM messages WHERE rowid IN (SELECT rowid FROM messages
         WHERE ${hasExpired} AND rowid NOT IN (SELECT up_to FROM cleared_chats)
         LIMIT ${ROWS_A_STEP})`,
    );
    return changes === ROWS_A_STEP || deleteClearedRows(db, ROWS_A_STEP);
  });
}

/** Those that are due, or of the given ones those that are to go. */
async function findLeftFiles(
  db: SqliteConnection,
  given: readonly string[] | undefined,
): Promise<string[]> {
  const [condition, value] = given
    ? ["file IN (SELECT value FROM json_each(?))", JSON.stringify(given)]
    : [`tried_at IS NULL OR abs(? - tried_at) >= ${RETRY_MS}`, Date.now()];
  const rows = await db.all<{ file: string }>(
    `SELECT file FROM left_media WHERE ${condition} LIMIT ${FILES_A_STEP}`,
    [value],
  );
  return rows.map(({ file }) => file);
}

/** Those that have gone, or that another profile will see to, are forgotten; the others wait. */
const noteOutcome = (
  db: SqliteConnection,
  names: readonly string[],
  left: readonly string[],
): Promise<void> =>
  inTransaction(db, async () => {
    const those = "WHERE file IN (SELECT value FROM json_each(?))";
    const others = names.filter((name) => !left.includes(name));
    await db.run(`DELETE FROM left_media ${those}`, [JSON.stringify(others)]);
    await db.run(`UPDATE left_media SET tried_at = ? ${those}`, [Date.now(), JSON.stringify(left)]);
  });

/**
 * Deletes files that no message shows any more: the given ones, or all that are due. One that can't
 * be deleted now is tried again later. True when there may be more.
 */
export async function wipeMediaFiles(run: RunStep, given?: readonly string[]): Promise<boolean> {
  const [names, unused] = await run(async (db) => {
    const names = await findLeftFiles(db, given);
    const ask = () => shownByOtherProfiles(names);
    const shown = await withTimeLimit(LIMIT_MS, "", ask).catch(() => null);
    return [names, shown && names.filter((name) => !shown.includes(name))];
  });
  if (names.length === 0) return false;
  const wipe = async () => (unused ? deleteMediaFilesFor(unused) : names);
  const left = await withTimeLimit(LIMIT_MS, "", wipe).catch(() => unused ?? names);
  await run((db) => noteOutcome(db, names, left));
  return names.length === FILES_A_STEP;
}
