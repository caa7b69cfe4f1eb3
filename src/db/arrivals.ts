import type { Message } from "@/types/message";
import { countUnread } from "./chatState";
import { withDb } from "./core";
import { noteMediaUses } from "./mediaUses";
import { toMessageRow } from "./messageRows";
import { type Receipt, writeReceipt } from "./receivedSessions";
import { insertNewRow } from "./rows";
import { inTransaction } from "./transaction";

/**
 * Stores a received message, and with it that it is unread and what was noted of its envelope: all
 * of it or nothing. False, and no change, when there is a message of that id.
 */
export const insertReceivedMessage = (
  message: Message,
  isUnread = false,
  receipt?: Receipt,
): Promise<boolean> =>
  withDb(async (db) => {
    const row = await toMessageRow(message);
    return inTransaction(db, async () => {
      if (!(await insertNewRow(db, "messages", row))) return false;
      await noteMediaUses(db, message);
      if (isUnread) await countUnread(db, message.chatId);
      if (receipt) await writeReceipt(db, receipt);
      return true;
    });
  });
