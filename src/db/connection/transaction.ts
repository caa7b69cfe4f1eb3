/*
 * Wraps work on one connection in BEGIN and COMMIT, and rolls back when the work or the commit
 * throws.
 */
import type { SqliteConnection } from "@/platform/sqlite/types";

/** All that the work changes, or nothing. */
export async function inTransaction<T>(db: SqliteConnection, work: () => Promise<T>): Promise<T> {
  await db.execute("BEGIN");
  try {
    const result = await work();
    await db.execute("COMMIT");
    return result;
  } catch (error) {
    // A failing rollback is ignored, so that the first error reaches the caller.
    await db.execute("ROLLBACK").catch(() => {});
    throw error;
  }
}
