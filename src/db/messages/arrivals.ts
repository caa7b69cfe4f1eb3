import type { SqliteConnection } from "@/platform/sqlite/types";
import type { Message } from "@/types/message";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { flag, insertNewRow, insertNewRows } from "../rows";
import { missedSince } from "../sessions/handledEnvelopes";
import {
  type JointReceipt,
  type Receipt,
  writeJointReceipt,
  writeReceipt,
} from "../sessions/receivedSessions";
import { noteMediaUses } from "./mediaUses";
import { hasNewerOfSender, type PlaceInChat, placeAtEnd, timeInChat } from "./placeInChat";
import { toMessageRow } from "./rows";

async function toReceivedRow(message: Message, isUnread: boolean) {
  return { ...(await toMessageRow(message)), sent_at: message.createdAt, unread: flag(isUnread) };
}

/** What couldn't be read at first stands where it would have stood then, if newer ones are there. */
async function placeOfReceived(
  db: SqliteConnection,
  message: Message,
  { senderId, envelopeId = "" }: Receipt,
  place: PlaceInChat,
): Promise<{ created_at: number; sent_at?: number }> {
  const sentAt = await missedSince(db, senderId, envelopeId);
  if (sentAt === null) return { created_at: await timeInChat(db, message, place) };
  const isLate = await hasNewerOfSender(db, message, sentAt);
  const createdAt = isLate
    ? await timeInChat(db, { ...message, createdAt: sentAt }, "late")
    : await timeInChat(db, message, place);
  return { created_at: createdAt, sent_at: sentAt };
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
      const times = receipt
        ? await placeOfReceived(db, message, receipt, place)
        : { created_at: await timeInChat(db, message, place) };
      if (!(await insertNewRow(db, "messages", { ...row, ...times }))) return null;
      await noteMediaUses(db, message);
      if (receipt) await writeReceipt(db, receipt);
      return { ...message, createdAt: times.created_at };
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
