import type { Message } from "@/types/message";
import { withDb } from "../core";
import { IS_SHOWN, readMessageRows, toMessages } from "./rows";

/** Own messages that have left, or are leaving now, and of which nobody knows that they were read. */
export const loadSentMessages = (chatId: string, since: number): Promise<Message[]> =>
  withDb(async (db) =>
    toMessages(
      await readMessageRows(
        db,
        `chat_id = ? AND created_at >= ? AND direction = 'out' AND deleted = 0 AND ${IS_SHOWN}
         AND (delivery_status IN ('sent', 'delivered') OR id IN (SELECT bubble_id FROM outbox))
         ORDER BY created_at, rowid`,
        [chatId, since, Date.now()],
      ),
    ),
  );
