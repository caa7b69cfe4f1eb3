import type { SqliteConnection } from "@/platform/sqlite/types";

/**
 * A chat that was deleted here is hidden from the list, and so is a stranger who hasn't written yet. What
 * comes into it would show nowhere. Part of the transaction that stores it: nobody makes up for it later.
 */
export async function showChats(db: SqliteConnection, ids: Iterable<string>): Promise<void> {
  await db.run(
    `UPDATE contacts SET hidden = 0 WHERE hidden = 1 AND blocked = 0
     AND orvel_id IN (SELECT value FROM json_each(?))`,
    [JSON.stringify([...ids])],
  );
}
