import type { SqliteConnection } from "@/platform/sqlite/types";
import { LAST_TIME } from "@/utils/json";

/** SQLite lets a column hold values of any type, and earlier versions weren't strict either. */

type Column = { name: string; type: string };

/** Gives every value the type of its column, and every message an id, so that all of them are read. */
export async function mendMalformedRows(
  db: SqliteConnection,
  tables: readonly string[],
): Promise<void> {
  for (const table of tables) {
    const columns = await db.all<Column>(
      "SELECT name, type FROM pragma_table_info(?) WHERE type IN ('TEXT', 'INTEGER')",
      [table],
    );
    const cast = columns.map(({ name, type }) => `"${name}" = CAST("${name}" AS ${type})`);
    const isMalformed = columns.map(
      ({ name, type }) => `typeof("${name}") NOT IN (lower('${type}'), 'null')`,
    );
    await db.execute(
      `UPDATE OR IGNORE ${table} SET ${cast.join(", ")} WHERE ${isMalformed.join(" OR ")}`,
    );
  }
  await db.execute("UPDATE OR IGNORE messages SET id = 'row-' || rowid WHERE id IS NULL");
}

/** No date can be made of others, and no page of a chat ends beside them. A text sorts behind numbers. */
export async function mendImpossibleTimes(db: SqliteConnection): Promise<void> {
  await db.run(
    `UPDATE messages SET created_at = max(0, min(created_at, ?1))
     WHERE created_at < -?2 OR created_at > ?2`,
    [Date.now(), LAST_TIME],
  );
}
