import type { SqliteConnection } from "@/platform/sqlite/types";
import { pause } from "@/platform/time/pause";
import type { KeptMessage } from "@/types/message";
import { withDb } from "../core";
import { insertNewRow } from "../rows";
import { IS_CLEARED } from "./clearedChats";
import { type MessageRow, toMessage, toMessageRow } from "./rows";

/** Chats of any length, in steps. */

const ROWS_A_STEP = 250;

const toKept = async (row: MessageRow): Promise<KeptMessage> => ({
  ...(await toMessage(row)),
  ...(row.sent_at !== null && { sentAt: row.sent_at }),
  ...(row.written_at !== null && { writtenAt: row.written_at }),
});

/** Every message of the chat, oldest first, also what has expired but isn't deleted yet. */
export async function loadWholeChat(chatId: string): Promise<KeptMessage[]> {
  const messages: KeptMessage[] = [];
  for (let after = [Number.MIN_SAFE_INTEGER, 0]; ; ) {
    const step = await withDb(async (db) => {
      const rows = await db.all<MessageRow & { place: number }>(
        `SELECT rowid AS place, * FROM messages
         WHERE chat_id = ? AND (created_at, rowid) > (?, ?) AND NOT ${IS_CLEARED}
         ORDER BY created_at, rowid LIMIT ${ROWS_A_STEP}`,
        [chatId, ...after],
      );
      return { last: rows.at(-1), messages: await Promise.all(rows.map(toKept)) };
    });
    messages.push(...step.messages);
    if (!step.last || step.messages.length < ROWS_A_STEP) return messages;
    after = [step.last.created_at, step.last.place];
    await pause();
  }
}

/** Of a backup, without media. One whose id is there already stays as it is. Gives the chats that got any. */
export async function addMissingMessages(
  db: SqliteConnection,
  messages: readonly KeptMessage[],
): Promise<ReadonlySet<string>> {
  const filled = new Set<string>();
  const toRow = async (message: KeptMessage) => ({
    ...(await toMessageRow(message)),
    chat_id: message.chatId,
    sent_at: message.sentAt ?? null,
    written_at: message.writtenAt ?? null,
  });
  for (let at = 0; at < messages.length; at += ROWS_A_STEP) {
    const rows = await Promise.all(messages.slice(at, at + ROWS_A_STEP).map(toRow));
    for (const row of rows) {
      if (await insertNewRow(db, "messages", row)) filled.add(row.chat_id);
    }
    await pause();
  }
  return filled;
}
