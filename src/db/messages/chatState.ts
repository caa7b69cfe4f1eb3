import type { SqliteConnection } from "@/platform/sqlite/types";
import { withDb } from "../core";
import { decryptSecretOrNull, encryptBody } from "../fieldEnvelope";

/** What belongs to a chat and not to a message: draft, unread count and disappearing timer. */

type StateColumn = "draft" | "unread_count" | "ephemeral_timer";

const setColumn = (
  chatId: string,
  column: StateColumn,
  makeValue: () => number | Promise<string | null>,
): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      `INSERT INTO chat_state (chat_id, ${column}) VALUES (?, ?)
       ON CONFLICT (chat_id) DO UPDATE SET ${column} = excluded.${column}`,
      [chatId, await makeValue()],
    );
  });

/** The values above 0, by chat id. */
const readAll = (column: StateColumn): Promise<Record<string, number>> =>
  withDb(async (db) => {
    const rows = await db.all<{ chat_id: string; value: number }>(
      `SELECT chat_id, ${column} AS value FROM chat_state WHERE ${column} > 0`,
    );
    return Object.fromEntries(rows.map((row) => [row.chat_id, row.value]));
  });

export const getChatState = (
  chatId: string,
): Promise<{ draft: string | null; unreadCount: number }> =>
  withDb(async (db) => {
    const row = await db.first<{ draft: string | null; unread_count: number }>(
      "SELECT draft, unread_count FROM chat_state WHERE chat_id = ?",
      [chatId],
    );
    return {
      draft: (await decryptSecretOrNull(row?.draft ?? null)) || null,
      unreadCount: row?.unread_count ?? 0,
    };
  });

export const setChatDraft = (chatId: string, draft: string | null): Promise<void> =>
  setColumn(chatId, "draft", async () => (draft ? encryptBody(draft) : null));

/** By chat id. */
export const getAllDrafts = (): Promise<Record<string, string>> =>
  withDb(async (db) => {
    const rows = await db.all<{ chat_id: string; draft: string }>(
      "SELECT chat_id, draft FROM chat_state WHERE draft IS NOT NULL",
    );
    const drafts: Record<string, string> = {};
    for (const { chat_id, draft } of rows) {
      const text = await decryptSecretOrNull(draft);
      if (text) drafts[chat_id] = text;
    }
    return drafts;
  });

export async function countUnread(db: SqliteConnection, chatId: string): Promise<void> {
  await db.run(
    `INSERT INTO chat_state (chat_id, unread_count) VALUES (?, 1)
     ON CONFLICT (chat_id) DO UPDATE SET unread_count = unread_count + 1`,
    [chatId],
  );
}

export const incrementUnread = (chatId: string): Promise<void> =>
  withDb((db) => countUnread(db, chatId));

export const resetUnread = (chatId: string): Promise<void> =>
  setColumn(chatId, "unread_count", () => 0);

export const deleteChatState = (chatId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM chat_state WHERE chat_id = ?", [chatId]);
  });

export const getAllUnreadCounts = (): Promise<Record<string, number>> => readAll("unread_count");

export const setChatEphemeralTimer = (chatId: string, seconds: number): Promise<void> =>
  setColumn(chatId, "ephemeral_timer", () => seconds);

export const getChatEphemeralTimer = (chatId: string): Promise<number> =>
  withDb(async (db) => {
    const row = await db.first<{ ephemeral_timer: number }>(
      "SELECT ephemeral_timer FROM chat_state WHERE chat_id = ?",
      [chatId],
    );
    return row?.ephemeral_timer ?? 0;
  });

/** In seconds, by chat id. */
export const getAllChatEphemeralTimers = (): Promise<Record<string, number>> =>
  readAll("ephemeral_timer");
