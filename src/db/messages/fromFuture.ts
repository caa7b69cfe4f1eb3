import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";

/** Clocks of phones and relays differ by less. */
const MARGIN_MS = 10 * 60_000;

/**
 * What was stored while the clock was ahead comes back to the present, in its order: later messages
 * would stand above it, and one that disappears would be there for days. Gives the chats that change.
 */
export const bringBackFromFuture = (now = Date.now()): Promise<string[]> =>
  withDb((db) =>
    inTransaction(db, async () => {
      const newest = await db.first<{ time: number | null }>(
        "SELECT max(created_at) AS time FROM chat_previews",
      );
      const aheadMs = (newest?.time ?? 0) - now;
      if (aheadMs <= MARGIN_MS) return [];
      const rows = await db.all<{ chatId: string }>(
        `UPDATE messages SET created_at = created_at - ?1, sent_at = sent_at - ?1,
           expires_at = expires_at - ?1
         WHERE created_at > ?2 RETURNING chat_id AS chatId`,
        [aheadMs, now + MARGIN_MS],
      );
      return [...new Set(rows.map(({ chatId }) => chatId))];
    }),
  );
