import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";

async function insert(
  db: SqliteConnection,
  table: string,
  row: SqlRow,
  onConflict: string,
): Promise<boolean> {
  const columns = Object.keys(row);
  const places = columns.map(() => "?").join(", ");
  const { changes } = await db.run(
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${places}) ON CONFLICT DO ${onConflict}`,
    Object.values(row),
  );
  return changes > 0;
}

/** Writes a row by its column names. One that has the same key is changed, and keeps its place. */
export async function replaceRow(db: SqliteConnection, table: string, row: SqlRow): Promise<void> {
  const changes = Object.keys(row).map((column) => `${column} = excluded.${column}`);
  await insert(db, table, row, `UPDATE SET ${changes.join(", ")}`);
}

/** False, and no change, when there is a row of the same key. */
export const insertNewRow = (db: SqliteConnection, table: string, row: SqlRow): Promise<boolean> =>
  insert(db, table, row, "NOTHING");

export const flag = (value: boolean | undefined): 0 | 1 => (value ? 1 : 0);
