import { withDb } from "../core";

/** What the media of a chat have taken up on a day before anybody had looked at them. */

export const getUnaskedBytes = (chatId: string, day: number): Promise<number> =>
  withDb(async (db) => {
    const row = await db.first<{ bytes: number }>(
      "SELECT bytes FROM unasked_media WHERE chat_id = ? AND day = ?",
      [chatId, day],
    );
    return row?.bytes ?? 0;
  });

export const addUnaskedBytes = (chatId: string, day: number, bytes: number): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      `INSERT INTO unasked_media (chat_id, day, bytes) VALUES (?, ?, ?)
       ON CONFLICT (chat_id) DO UPDATE SET day = excluded.day,
         bytes = excluded.bytes + CASE WHEN day = excluded.day THEN bytes ELSE 0 END`,
      [chatId, day, bytes],
    );
  });
