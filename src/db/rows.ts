import type { SqliteConnection, SqlRow } from "@/platform/sqlite.types";

/** Writes a row by its column names, in place of the one that has the same key. */
export async function replaceRow(db: SqliteConnection, table: string, row: SqlRow): Promise<void> {
  const columns = Object.keys(row);
  const places = columns.map(() => "?").join(", ");
  await db.run(
    `INSERT OR REPLACE INTO ${table} (${columns.join(", ")}) VALUES (${places})`,
    Object.values(row),
  );
}

export const flag = (value: boolean | undefined): 0 | 1 => (value ? 1 : 0);
