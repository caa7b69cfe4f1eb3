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

/** Writes a row by its column names. One that has the same key is changed, and keeps its place. */
export async function replaceRow(db: SqliteConnection, table: string, row: SqlRow): Promise<void> {
  const changes = Object.keys(row).map((column) => `${column} = excluded.${column}`);
  await insert(db, table, [row], `UPDATE SET ${changes.join(", ")}`);
}

/** False when there was a row of the same key: it stays as it is. */
export const insertNewRows = async (
  db: SqliteConnection,
  table: string,
  rows: readonly SqlRow[],
): Promise<boolean> => (await insert(db, table, rows, "NOTHING")) === rows.length;

export const insertNewRow = (db: SqliteConnection, table: string, row: SqlRow): Promise<boolean> =>
  insertNewRows(db, table, [row]);

export const flag = (value: boolean | undefined): 0 | 1 => (value ? 1 : 0);
