import { inOwnTime, relayNow } from "@/net/relayClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { withDb } from "../core";
import { missedName } from "../sessions/handledEnvelopes";
import { IS_CLEARED } from "./clearedChats";
import { SENT_AT } from "./placeInChat";

/**
 * What somebody wrote up to some time stays away for good: the chat was deleted since, or they were blocked
 * until then. This phone knows what it has got, but a new one doesn't, and friends send it two months' texts
 * once more.
 */

/** As it goes into a backup, and comes back. */
export type PastText = {
  /** Its writer's Orvel ID. */
  chatId: string;
  /** Empty where it stands for the time until which they were blocked. */
  id: string;
  /** In relay time. */
  sentAt: number;
};

/** Under this name it is noted among the handled envelopes when somebody was blocked last. */
export const BLOCKED_UNTIL = "blocked until";

/** So much later or earlier than it left, by another clock, a text may seem to be written. */
const MAX_ERROR_MS = 30_000;
/** Of a chat the last texts are known by their ids: whether others are as old, their times don't tell. */
const LAST_MS = 2 * MAX_ERROR_MS;
const MAX_IDS = 500;

/** Before the messages of the chat are hidden. A group's have many writers, and it is left for good. */
export async function notePastTexts(db: SqliteConnection, chatId: string): Promise<void> {
  await db.run(
    `WITH received AS (
       SELECT id, min(${SENT_AT}, ?3) AS left_at FROM messages
       WHERE chat_id = ?1 AND coalesce(sender_id, chat_id) = ?1 AND direction = 'in'
         AND NOT ${IS_CLEARED}
       ORDER BY created_at DESC LIMIT ${MAX_IDS})
     INSERT INTO past_texts (chat_id, id, sent_at)
     SELECT ?1, id, left_at FROM received WHERE left_at > (SELECT max(left_at) FROM received) - ?2
     ON CONFLICT DO NOTHING`,
    [chatId, LAST_MS, relayNow()], // this phone's own lines go by its clock, which may be ahead
  );
  await db.run(
    `DELETE FROM past_texts WHERE chat_id = ?1 AND id <> ''
       AND sent_at <= (SELECT max(sent_at) FROM past_texts WHERE chat_id = ?1 AND id <> '') - ?2`,
    [chatId, LAST_MS],
  );
}

export async function noteBlockEnd(db: SqliteConnection, peerId: string): Promise<void> {
  await db.run("INSERT OR REPLACE INTO past_texts (chat_id, id, sent_at) VALUES (?, '', ?)", [
    peerId,
    relayNow(),
  ]);
}

/**
 * Of a text that its writer sends once more. One that couldn't be read at first hasn't been seen, and may
 * come to a chat that was deleted meanwhile. `writtenAt`: in relay time.
 */
export const isPastText = (senderId: string, id: string, writtenAt: number): Promise<boolean> =>
  withDb(async (db) => {
    const row = await db.first(
      `SELECT 1 FROM past_texts WHERE chat_id = ?1 AND CASE id
         WHEN '' THEN sent_at >= ?2
         ELSE sent_at - ${MAX_ERROR_MS} >= ?2 AND NOT EXISTS (SELECT 1 FROM handled_envelopes
           WHERE sender_id = ?1 AND envelope_id = ?3) END`,
      [senderId, writtenAt, missedName(id)],
    );
    return row !== null;
  });

/** The same in a group: only the people whom its user had blocked aren't heard. */
export const wasBlockedThen = (senderId: string, writtenAt: number): Promise<boolean> =>
  withDb(async (db) => {
    const row = await db.first(
      "SELECT 1 FROM past_texts WHERE chat_id = ? AND id = '' AND sent_at >= ?",
      [senderId, writtenAt],
    );
    return row !== null;
  });

export const loadPastTexts = (): Promise<PastText[]> =>
  withDb((db) =>
    db.all<PastText>("SELECT chat_id AS chatId, id, sent_at AS sentAt FROM past_texts"),
  );

/** Of a backup that was made at `madeAt`. Texts that name one of them don't have it asked for. */
export async function addPastTexts(
  db: SqliteConnection,
  texts: readonly PastText[],
  madeAt: number,
): Promise<void> {
  for (const { chatId, id, sentAt } of texts) {
    await db.run(
      `INSERT INTO past_texts (chat_id, id, sent_at) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET sent_at = max(sent_at, excluded.sent_at)`,
      [chatId, id, sentAt],
    );
    await db.run("INSERT INTO handled_envelopes VALUES (?, ?, ?) ON CONFLICT DO NOTHING", [
      chatId,
      id || BLOCKED_UNTIL,
      id ? madeAt : inOwnTime(sentAt),
    ]);
  }
}
