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
/** Clocks of phones are mostly wrong by less. */
const MAX_AHEAD_MS = 5 * 60_000;

/**
 * Before the messages of the chat are hidden. A group's have many writers, and it is left for good. Lines of
 * calls have none: a text may have been on its way since before them.
 */
export async function notePastTexts(db: SqliteConnection, chatId: string): Promise<void> {
  await db.run(
    `WITH received AS (
       SELECT id, min(${SENT_AT}, ?3) AS left_at FROM messages
       WHERE chat_id = ?1 AND sender_id = ?1 AND direction = 'in' AND NOT ${IS_CLEARED}
       ORDER BY created_at DESC LIMIT ${MAX_IDS})
     INSERT INTO past_texts (chat_id, id, sent_at)
     SELECT ?1, id, left_at FROM received WHERE left_at > (SELECT max(left_at) FROM received) - ?2
     ON CONFLICT DO NOTHING`,
    [chatId, LAST_MS, relayNow()], // invitations go by this phone's clock, which may be ahead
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
 * What couldn't be read at first hasn't been seen, nor what a text since the deletion names as missing: its
 * writer may tell a time that is too early. A time yet to come is of a clock that was ahead: nothing that is
 * written until then may stay away.
 */
const IS_PAST = `chat_id = ?1 AND sent_at <= ?5
  AND sent_at - CASE id WHEN '' THEN 0 ELSE ${MAX_ERROR_MS} END >= ?2
  AND NOT EXISTS (SELECT 1 FROM handled_envelopes WHERE sender_id = ?1 AND envelope_id = ?4)
  AND (id = '' OR NOT EXISTS (SELECT 1 FROM text_gaps, json_each(names)
    WHERE chat_id = ?1 AND sender_id = ?1 AND value = ?3))`;

const findPast = (condition: string, senderId: string, id: string, writtenAt: number) =>
  withDb(async (db) => {
    const row = await db.first(`SELECT 1 FROM past_texts WHERE ${condition}`, [
      senderId,
      writtenAt,
      id,
      missedName(id),
      relayNow() + MAX_AHEAD_MS,
    ]);
    return row !== null;
  });

/** Of a text that its writer sends once more. `writtenAt`: in relay time. */
export const isPastText = (senderId: string, id: string, writtenAt: number): Promise<boolean> =>
  findPast(IS_PAST, senderId, id, writtenAt);

/** The same in a group: only the people whom its user had blocked aren't heard. */
export const wasBlockedThen = (senderId: string, id: string, writtenAt: number): Promise<boolean> =>
  findPast(`${IS_PAST} AND id = ''`, senderId, id, writtenAt);

/** Once a relay has told its time: those of a clock that was ahead would count when that time comes. */
export async function forgetFuturePast(db: SqliteConnection): Promise<void> {
  await db.run("DELETE FROM past_texts WHERE sent_at > ?", [relayNow() + MAX_AHEAD_MS]);
}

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
