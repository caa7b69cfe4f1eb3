/*
 * Keeps one row of `chat_state` per chat for two things that are written apart: the draft, sealed,
 * and the timer in seconds. `timer_unset` is 1 in a row that a draft has made, and NULL once a
 * timer has been set here, even to 0; `addMissingTimers` goes by it when it takes over the timers
 * of a backup.
 */
import type { SqliteConnection } from "@/platform/sqlite/types";
import { withDb } from "../core";
import { decryptSecretOrNull, encryptBody } from "../fieldEnvelope";
import { replaceRow } from "../rows";

/** What belongs to a chat and not to a message: its draft, and the timer of disappearing messages. */

export const getChatDraft = (chatId: string): Promise<string | null> =>
  withDb(async (db) => {
    const row = await db.first<{ draft: string | null }>(
      "SELECT draft FROM chat_state WHERE chat_id = ?",
      [chatId],
    );
    // No row, an empty draft and one that can't be opened all end as null.
    return (await decryptSecretOrNull(row?.draft ?? null)) || null;
  });

export const setChatDraft = (chatId: string, draft: string | null): Promise<void> =>
  withDb(async (db) => {
    // Only a new row gets the 1. With a timer of 60 already there, the conflict branch changes the
    // draft alone, and the timer still counts as chosen.
    await db.run(
      `INSERT INTO chat_state (chat_id, draft, timer_unset) VALUES (?, ?, 1)
       ON CONFLICT (chat_id) DO UPDATE SET draft = excluded.draft`,
      [chatId, draft ? await encryptBody(draft) : null],
    );
  });

/** By chat id. */
export const getAllDrafts = (): Promise<Record<string, string>> =>
  withDb(async (db) => {
    const rows = await db.all<{ chat_id: string; draft: string }>(
      "SELECT chat_id, draft FROM chat_state WHERE draft IS NOT NULL",
    );
    const drafts: Record<string, string> = {};
    for (const { chat_id, draft } of rows) {
      const text = await decryptSecretOrNull(draft);
      // A draft that can't be opened is left out, and the others still load.
      if (text) drafts[chat_id] = text;
    }
    return drafts;
  });

/**
 * No trace of a timer choice stays behind, so a backup can bring an old timer back.
 */
export const deleteChatState = (chatId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM chat_state WHERE chat_id = ?", [chatId]);
    await db.run("DELETE FROM unasked_media WHERE chat_id = ?", [chatId]);
  });

/**
 * Switching off stores a 0 and keeps the row: without it a backup would switch the timer on again.
 */
export const setChatEphemeralTimer = (chatId: string, seconds: number): Promise<void> =>
  withDb((db) =>
    replaceRow(db, "chat_state", { chat_id: chatId, ephemeral_timer: seconds, timer_unset: null }),
  );

export const getChatEphemeralTimer = (chatId: string): Promise<number> =>
  withDb(async (db) => {
    const row = await db.first<{ ephemeral_timer: number }>(
      "SELECT ephemeral_timer FROM chat_state WHERE chat_id = ?",
      [chatId],
    );
    return row?.ephemeral_timer ?? 0;
  });

/** In seconds, by chat id; without those that have none. */
export const getAllChatEphemeralTimers = (): Promise<Record<string, number>> =>
  withDb(async (db) => {
    const rows = await db.all<{ chat_id: string; ephemeral_timer: number }>(
      "SELECT chat_id, ephemeral_timer FROM chat_state WHERE ephemeral_timer > 0",
    );
    return Object.fromEntries(rows.map((row) => [row.chat_id, row.ephemeral_timer]));
  });

/** Of a backup: a chat whose timer was set on this phone, or switched off, stays as it is. */
export async function addMissingTimers(
  db: SqliteConnection,
  timers: Readonly<Record<string, number>>,
): Promise<void> {
  for (const [chatId, seconds] of Object.entries(timers)) {
    // With 60 in the backup, a chat without a row gets 60, and so does one that only has a draft.
    // One that was set to 0 here keeps 0, since its `timer_unset` is NULL and the condition fails.
    await db.run(
      `INSERT INTO chat_state (chat_id, ephemeral_timer) VALUES (?, ?)
       ON CONFLICT (chat_id) DO UPDATE SET ephemeral_timer = excluded.ephemeral_timer, timer_unset = NULL
       WHERE timer_unset = 1`,
      [chatId, seconds],
    );
  }
}
