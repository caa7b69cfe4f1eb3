import type { Message } from "@/types/message";
import { withDb } from "./core";
import { toMessageRow } from "./messageRows";
import { inTransaction } from "./transaction";

/**
 * Stores a received message, and counts it as unread in the same write. False, and no change, when
 * there is a message of that id.
 */
export const insertReceivedMessage = (message: Message, isUnread = false): Promise<boolean> =>
  withDb(async (db) => {
    const row = await toMessageRow(message);
    const columns = Object.keys(row);
    return inTransaction(db, async () => {
      const { changes } = await db.run(
        `INSERT INTO messages (${columns.join(", ")}) VALUES (${columns.map(() => "?").join(", ")})
         ON CONFLICT (id) DO NOTHING`,
        Object.values(row),
      );
      if (changes > 0 && isUnread) {
        await db.run(
          `INSERT INTO chat_state (chat_id, unread_count) VALUES (?, 1)
           ON CONFLICT (chat_id) DO UPDATE SET unread_count = unread_count + 1`,
          [message.chatId],
        );
      }
      return changes > 0;
    });
  });
