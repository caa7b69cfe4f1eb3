import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";

/** `rows`: all with the same columns. Gives how many of them were written. */
async function insert(
  db: SqliteConnection,
  table: string,
  rows: readonly SqlRow[],
  onConflict: string,
): Promise<number> {
  const columns = Object.keys(rows[0] ?? {});
  const places = `(${columns.map(() => "?").join(", ")})`;
  const { changes } = await db.run(
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES ${rows.map(() => places).join(", ")}
     ON CONFLICT DO ${onConflict}`,
    rows.flatMap((row) => Object.values(row)),
  );
  return changes;
}

/** SQLite takes 32,766 values at once. */
const ROWS_AT_ONCE = 1_000;

/** Writes rows by their column names. One that has the same key is changed, and keeps its place. */
export async function replaceRows(
  db: SqliteConnection,
  table: string,
  rows: readonly SqlRow[],
): Promise<void> {
  const changes = Object.keys(rows[0] ?? {}).map((column) => `${column} = excluded.${column}`);
  for (let i = 0; i < rows.length; i += ROWS_AT_ONCE) {
    const some = rows.slice(i, i + ROWS_AT_ONCE);
    await insert(db, table, some, `UPDATE SET ${changes.join(", ")}`);
  }
}

export const replaceRow = (db: SqliteConnection, table: string, row: SqlRow): Promise<void> =>
  replaceRows(db, table, [row]);

/** False when there was a row of the same key: it stays as it is. */
export const insertNewRows = async (
  db: SqliteConnection,
  table: string,
  rows: readonly SqlRow[],
): Promise<boolean> => (await insert(db, table, rows, "NOTHING")) === rows.length;

export const insertNewRow = (db: SqliteConnection, table: string, row: SqlRow): Promise<boolean> =>
  insertNewRows(db, table, [row]);

export const flag = (value: boolean | undefined): 0 | 1 => (value ? 1 : 0);
