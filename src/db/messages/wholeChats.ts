import type { Message } from "@/types/message";
import { pause } from "@/utils/pause";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { insertNewRow } from "../rows";
import { IS_CLEARED } from "./clearedChats";
import { type MessageRow, toMessageRow, toMessages } from "./rows";

/** Chats of any length, in steps: others get at the database in between. */

const ROWS_A_STEP = 250;

/** Every message of the chat, oldest first, also what has expired but isn't deleted yet. */
export async function loadWholeChat(chatId: string): Promise<Message[]> {
  const messages: Message[] = [];
  for (let after = [Number.MIN_SAFE_INTEGER, 0]; ; ) {
    const step = await withDb(async (db) => {
      const rows = await db.all<MessageRow & { place: number }>(
        `SELECT rowid AS place, * FROM messages
         WHERE chat_id = ? AND (created_at, rowid) > (?, ?) AND NOT ${IS_CLEARED}
         ORDER BY created_at, rowid LIMIT ${ROWS_A_STEP}`,
        [chatId, ...after],
      );
      return { last: rows.at(-1), messages: await toMessages(rows) };
    });
    messages.push(...step.messages);
    if (!step.last || step.messages.length < ROWS_A_STEP) return messages;
    after = [step.last.created_at, step.last.place];
    await pause();
  }
}

/** Messages without media. One whose id is there already stays as it is. */
export async function addMissingMessages(messages: readonly Message[]): Promise<void> {
  for (let at = 0; at < messages.length; at += ROWS_A_STEP) {
    const step = messages.slice(at, at + ROWS_A_STEP);
    await withDb(async (db) => {
      const rows = await Promise.all(step.map(toMessageRow));
      await inTransaction(db, async () => {
        for (const row of rows) await insertNewRow(db, "messages", row);
      });
    });
    await pause();
  }
}
