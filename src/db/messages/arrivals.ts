import type { Message } from "@/types/message";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { flag, insertNewRow } from "../rows";
import { type Receipt, writeReceipt } from "../sessions/receivedSessions";
import { noteMediaUses } from "./mediaUses";
import { type PlaceInChat, timeInChat } from "./placeInChat";
import { toMessageRow } from "./rows";

/**
 * Stores a received message, and with it that it is unread and what was noted of its envelope: all
 * of it or nothing. Gives it as it is stored; null, and no change, when there is one of that id.
 */
export const insertReceivedMessage = (
  message: Message,
  isUnread = false,
  receipt?: Receipt,
  place: PlaceInChat = "own_time",
): Promise<Message | null> =>
  withDb(async (db) => {
    const row = await toMessageRow(message);
    return inTransaction(db, async () => {
      const createdAt = await timeInChat(db, message, place);
      const unread = flag(isUnread);
      const placed = { ...row, created_at: createdAt, sent_at: message.createdAt, unread };
      if (!(await insertNewRow(db, "messages", placed))) return null;
      await noteMediaUses(db, message);
      if (receipt) await writeReceipt(db, receipt);
      return { ...message, createdAt };
    });
  });
