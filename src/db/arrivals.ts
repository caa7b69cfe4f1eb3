import type { Message } from "@/types/message";
import { withDb } from "./core";
import { toMessageRow } from "./messageRows";

/**
 * Stores a received message and counts it as unread, in one transaction: half the writes of two
 * steps, and the count never differs from the messages. False, and no change, when there is a
 * message of that id.
 */
export const insertUnreadMessage = (message: Message): Promise<boolean> =>
  withDb(async (db) => {
    const row = await toMessageRow(message);
    const columns = Object.keys(row);
    await db.execute("BEGIN");
    try {
      const { changes } = await db.run(
        `INSERT INTO messages (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
         ON CONFLICT (id) DO NOTHING`,
        Object.values(row),
      );
      if (changes > 0) {
        await db.run(
          `INSERT INTO chat_state (chat_id, unread_count) VALUES (?, 1)
           ON CONFLICT (chat_id) DO UPDATE SET unread_count = unread_count + 1`,
          [message.chatId],
        );
      }
      await db.execute("COMMIT");
      return changes > 0;
    } catch (error) {
      await db.execute("ROLLBACK").catch(() => {});
      throw error;
    }
  });
