import type { SqliteConnection } from "@/platform/sqlite/types";
import type { FormerPlace, Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";

/**
 * "end": below what is there already, as it was written later, whatever the clocks say. "late": newer
 * ones of its sender were there before; it belongs above them, and below the older ones.
 */
export type PlaceInChat = "own_time" | "end" | "late";

/** Clocks that differ by more are wrong, and the order that they give is as good as any. */
const MAX_DIFFERENCE_MS = 5 * 60_000;

/** What comes later than that has waited, and may have come on another way than what was written after it. */
const WAITED_MS = 5_000;

/** When its sender sent it: a backup doesn't say that of received ones. */
const SENT_AT = "coalesce(sent_at, created_at)";

/**
 * The time under which a message is stored. Part of the transaction that stores it, so that of two
 * that come at once the second finds the first.
 */
export async function timeInChat(
  db: SqliteConnection,
  message: Message,
  place: PlaceInChat,
): Promise<number> {
  if (place === "own_time") return message.createdAt;
  if (place === "late") return timeOfLate(db, message);
  const { id, chatId } = message;
  const row = await db.first<{ known: number | null; newest: number | null }>(
    `SELECT (SELECT created_at FROM messages WHERE id = ?) AS known,
            (SELECT max(created_at) FROM messages WHERE chat_id = ?) AS newest`,
    [id, chatId],
  );
  const { known = null, newest = null } = row ?? {};
  return known ?? timeBelow(db, message, newest);
}

/**
 * At the end, unless other members of the group have written there since: relays put the time to all
 * that is received, so that those times can be compared. Of two that are being written now, an answer
 * counts as the later one though the relays' clocks differ.
 */
async function timeBelow(
  db: SqliteConnection,
  message: Message,
  newest: number | null,
): Promise<number> {
  const { chatId, senderId = null, createdAt } = message;
  const end = timeAtEnd(createdAt, newest);
  const isOfMember = senderId !== null && senderId !== chatId;
  if (newest !== null && end < newest) return timeOfLate(db, message);
  if (end === createdAt || !isOfMember || Date.now() - createdAt < WAITED_MS) return end;
  const row = await db.first<{ next: number | null; older: number | null; own: number | null }>(
    `WITH later AS (
       SELECT min(created_at) AS next FROM messages
       WHERE chat_id = ?1 AND created_at > ?2 AND direction = 'in' AND ${SENT_AT} > ?2
         AND sender_id <> ?3)
     SELECT next,
       (SELECT max(created_at) FROM messages WHERE chat_id = ?1 AND created_at < next) AS older,
       (SELECT max(created_at) FROM messages
        WHERE chat_id = ?1 AND created_at > ?2 AND sender_id = ?3) AS own
     FROM later`,
    [chatId, createdAt, senderId],
  );
  const { next = null, older = null, own = null } = row ?? {};
  return next === null ? end : Math.max(own ?? 0, older ?? 0, Math.min(createdAt, next - 1));
}

/** `newest`: of the chat's messages. */
function timeAtEnd(createdAt: number, newest: number | null): number {
  const isBefore = newest !== null && createdAt <= newest;
  return isBefore && newest - createdAt <= MAX_DIFFERENCE_MS ? newest + 1 : createdAt;
}

/** New messages of one chat, under the times at which they are stored: each after those before it. */
export async function placeAtEnd(
  db: SqliteConnection,
  chatId: string,
  messages: readonly Message[],
): Promise<Message[]> {
  const row = await db.first<{ newest: number | null }>(
    "SELECT max(created_at) AS newest FROM messages WHERE chat_id = ?",
    [chatId],
  );
  let newest = row?.newest ?? null;
  const placed: Message[] = [];
  for (const message of messages) {
    const createdAt = await timeBelow(db, message, newest);
    newest = Math.max(newest ?? createdAt, createdAt);
    placed.push({ ...message, createdAt });
  }
  return placed;
}

/** Nothing that is older is sent once more. */
const MAX_AGE_MS = 30 * DAY_MS;
/** Relay time is known that well on every phone. */
const MAX_ERROR_MS = 30_000;

/**
 * When a message was sent first that its sender sends once more: between those that the same one had
 * sent before and after it, whatever time is told. Null for what is too old to be repeated.
 */
export async function firstSentAt(
  db: SqliteConnection,
  { chatId, senderId = null, createdAt }: Message,
  { writtenAt, after }: FormerPlace,
  missedAt: number | null,
): Promise<number | null> {
  // Later than it was written, it may have been missed in an earlier repeat.
  const sentFirstAt = Math.min(writtenAt, createdAt, missedAt ?? createdAt);
  // What had left before that is older, also where the writer doesn't have it any more.
  const row = await db.first<{ before: number; next: number | null }>(
    `WITH one AS (
       SELECT coalesce((SELECT max(${SENT_AT}, ?4 - ${MAX_ERROR_MS}) FROM messages
         WHERE id = ?3 AND chat_id = ?1 AND sender_id = ?2), ?4) AS before)
     SELECT before,
       (SELECT ${SENT_AT} FROM messages
        WHERE chat_id = ?1 AND created_at > before AND sender_id = ?2 AND ${SENT_AT} > before
        ORDER BY created_at, rowid LIMIT 1) AS next
     FROM one`,
    [chatId, senderId, after, sentFirstAt],
  );
  const { before = 0, next = null } = row ?? {};
  const latest = next === null ? createdAt : next - 1;
  const sentAt = Math.max(before, Math.min(sentFirstAt, latest));
  return sentAt > Date.now() - MAX_AGE_MS ? sentAt : null;
}

export const hasNewerOfSender = async (
  db: SqliteConnection,
  { chatId, senderId = null }: Message,
  sentAt: number,
): Promise<boolean> =>
  (await db.first(
    `SELECT 1 FROM messages
     WHERE chat_id = ?1 AND created_at > ?2 AND sender_id = ?3 AND ${SENT_AT} > ?2 LIMIT 1`,
    [chatId, sentAt, senderId],
  )) !== null;

/** Room for what was written before it, and comes later still. */
const GAP_MS = 64;

/**
 * The older ones may stand under a later time than their own, even days later where they were sent once
 * more: then it follows the last of them.
 */
async function timeOfLate(
  db: SqliteConnection,
  { chatId, senderId = null, createdAt }: Message,
): Promise<number> {
  const row = await db.first<{ older: number | null; next: number | null }>(
    `WITH own AS (
       SELECT created_at AS place, ${SENT_AT} AS sent_first_at FROM messages
       WHERE chat_id = ?1 AND created_at > ?2 AND sender_id = ?3),
     before AS (SELECT max(place) AS older FROM own WHERE sent_first_at <= ?2)
     SELECT older,
       (SELECT min(place) FROM own WHERE place > older AND sent_first_at > ?2) AS next
     FROM before`,
    [chatId, createdAt, senderId],
  );
  const { older = null, next = null } = row ?? {};
  if (older === null) return createdAt;
  const roomMs = next === null ? GAP_MS : Math.floor((next - older) / 2);
  return older + Math.min(GAP_MS, roomMs);
}
