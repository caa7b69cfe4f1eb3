import type { Message } from "@/types/message";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { insertNewRow } from "../rows";
import { type Receipt, writeReceipt } from "../sessions/receivedSessions";
import { countUnread } from "./chatState";
import { noteMediaUses } from "./mediaUses";
import { toMessageRow } from "./rows";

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
