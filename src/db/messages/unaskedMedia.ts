/*
 * Keeps one row for each chat, with the bytes of the day last written, and adds up the rows of a
 * given day.
 */
import { withDb } from "../core";

/** What the media of chats have taken up on a day before anybody had looked at them. */

type UnaskedBytes = {
  ofChat: number;
  ofAll: number;
};

export const getUnaskedBytes = (chatId: string, day: number): Promise<UnaskedBytes> =>
  withDb(async (db) => {
    // The comparison gives 1 or 0, so other chats add nothing to `ofChat`.
    const row = await db.first<UnaskedBytes>(
      `SELECT coalesce(sum(bytes * (chat_id = ?)), 0) AS ofChat, coalesce(sum(bytes), 0) AS ofAll
       FROM unasked_media WHERE day = ?`,
      [chatId, day],
    );
    return row ?? { ofChat: 0, ofAll: 0 };
  });

export const addUnaskedBytes = (chatId: string, day: number, bytes: number): Promise<void> =>
  withDb(async (db) => {
    // Bytes add up only within the same day: 10 and then 3 make 13, but 3 on another day replace
    // the 10.
    await db.run(
      `INSERT INTO unasked_media (chat_id, day, bytes) VALUES (?, ?, ?)
       ON CONFLICT (chat_id) DO UPDATE SET day = excluded.day,
         bytes = excluded.bytes + CASE WHEN day = excluded.day THEN bytes ELSE 0 END`,
      [chatId, day, bytes],
    );
  });
