import type { Message } from "@/types/message";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { flag, insertNewRow, insertNewRows } from "../rows";
import {
  type JointReceipt,
  type Receipt,
  writeJointReceipt,
  writeReceipt,
} from "../sessions/receivedSessions";
import { noteMediaUses } from "./mediaUses";
import { type PlaceInChat, placeAtEnd, timeInChat } from "./placeInChat";
import { toMessageRow } from "./rows";

async function toReceivedRow(message: Message, isUnread: boolean) {
  return { ...(await toMessageRow(message)), sent_at: message.createdAt, unread: flag(isUnread) };
}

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
    const row = await toReceivedRow(message, isUnread);
    return inTransaction(db, async () => {
      const createdAt = await timeInChat(db, message, place);
      if (!(await insertNewRow(db, "messages", { ...row, created_at: createdAt }))) return null;
      await noteMediaUses(db, message);
      if (receipt) await writeReceipt(db, receipt);
      return { ...message, createdAt };
    });
  });

/**
 * The same for new messages at the end of one chat, in few calls, however many they are. Fails, and
 * changes nothing, when one of them is there already.
 */
export const insertReceivedTogether = (
  chatId: string,
  messages: readonly Message[],
  isUnread: boolean,
  receipt: JointReceipt,
): Promise<Message[]> =>
  withDb(async (db) => {
    const rows = await Promise.all(messages.map((message) => toReceivedRow(message, isUnread)));
    return inTransaction(db, async () => {
      const stored = await placeAtEnd(db, chatId, messages);
      const placed = stored.map(({ createdAt }, i) => ({ ...rows[i], created_at: createdAt }));
      if (!(await insertNewRows(db, "messages", placed))) throw new Error("a message is known");
      for (const message of stored) await noteMediaUses(db, message);
      await writeJointReceipt(db, receipt);
      return stored;
    });
  });
