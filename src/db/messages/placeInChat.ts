import { inRelayTime, relayNow } from "@/net/relayClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import type { ArrivingMessage, FormerPlace } from "@/types/message";
import { DAY_MS, HOUR_MS } from "@/utils/durations";

/**
 * "end": below what is there already, as it was written later, whatever the clocks say. "late": newer
 * ones of its sender were there before; it belongs above them, and below the older ones.
 */
export type PlaceInChat = "own_time" | "end" | "late";

/** Clocks that differ by more are wrong, and the order that they give is as good as any. */
const MAX_DIFFERENCE_MS = 5 * 60_000;

/** What comes later than that has waited, and may have come on another way than what was written after it. */
const WAITED_MS = 5_000;

/** Room for what was written before it, and comes later still. */
const GAP_MS = 64;

/**
 * When its sender sent it, in relay time: the clock by which messages stand may have been set meanwhile.
 * A backup doesn't say that of all received ones.
 */
export const SENT_AT = "coalesce(sent_at, created_at)";

/** The clock may be set while a message is on its way into the chat. Own ones go by it. */
const relayTimeOf = ({ sentAt, createdAt }: ArrivingMessage): number =>
  sentAt ?? inRelayTime(createdAt);

/**
 * The time under which a message is stored. Part of the transaction that stores it, so that of two
 * that come at once the second finds the first.
 */
export async function timeInChat(
  db: SqliteConnection,
  message: ArrivingMessage,
  place: PlaceInChat,
): Promise<number> {
  if (place === "own_time") return message.createdAt;
  if (place === "late") return timeOfLate(db, message);
  const { id, chatId } = message;
  const known = await db.first<{ time: number }>(
    "SELECT created_at AS time FROM messages WHERE id = ?",
    [id],
  );
  return known?.time ?? timeBelow(db, message, await newestBeside(db, chatId));
}

/** The times of the newest messages, null for none. */
interface Newest {
  ofChat: number | null;
  /** Of all chats, if that lies in the future: then the clock has been put back. */
  inFuture: number | null;
}

const newestBeside = async (db: SqliteConnection, chatId: string): Promise<Newest> =>
  (await db.first<{ ofChat: number | null; inFuture: number | null }>(
    `SELECT (SELECT max(created_at) FROM messages WHERE chat_id = ?) AS ofChat,
            (SELECT max(created_at) FROM messages WHERE created_at > ?) AS inFuture`,
    [chatId, Date.now() + MAX_DIFFERENCE_MS],
  )) ?? { ofChat: null, inFuture: null };

/**
 * At the end, unless other members of the group have written there since: relays put the time to all
 * that is received, so that those times can be compared. Of two that are being written now, an answer
 * counts as the later one though the relays' clocks differ.
 */
async function timeBelow(
  db: SqliteConnection,
  message: ArrivingMessage,
  { ofChat: newest, inFuture }: Newest,
): Promise<number> {
  const { chatId, senderId = null, createdAt } = message;
  const end = timeAtEnd(message, newest);
  const isOfMember = senderId !== null && senderId !== chatId;
  if (newest !== null && end < newest) return timeOfLate(db, message);
  // The list of chats goes by these times, too: there the chat comes before the others.
  const last = timeAtEnd({ ...message, createdAt: end }, inFuture);
  if (end === createdAt || !isOfMember || Date.now() - createdAt < WAITED_MS) return last;
  const row = await db.first<{ next: number | null; older: number | null; own: number | null }>(
    `WITH later AS (
       SELECT min(created_at) AS next FROM messages
       WHERE chat_id = ?1 AND created_at > ?2 AND direction = 'in' AND ${SENT_AT} > ?4
         AND sender_id <> ?3)
     SELECT next,
       (SELECT max(created_at) FROM messages WHERE chat_id = ?1 AND created_at < next) AS older,
       (SELECT max(created_at) FROM messages
        WHERE chat_id = ?1 AND created_at > ?2 AND sender_id = ?3) AS own
     FROM later`,
    [chatId, createdAt, senderId, relayTimeOf(message)],
  );
  const { next = null, older = null, own = null } = row ?? {};
  return next === null ? last : Math.max(own ?? 0, older ?? 0, Math.min(createdAt, next - 1));
}

/**
 * Since the `newest` one the clock may have been put back: the relay's goes on. Before a relay has told its
 * time, what the user is writing now comes last all the same, and what seems to come from the future.
 */
function timeAtEnd(message: ArrivingMessage, newest: number | null): number {
  const { direction, createdAt } = message;
  if (newest === null || createdAt > newest) return createdAt;
  const ageMs = Date.now() - createdAt;
  const isNew = direction === "out" ? ageMs < WAITED_MS : ageMs < -MAX_DIFFERENCE_MS / 2;
  const latest = Math.max(createdAt, relayTimeOf(message));
  return isNew || newest - latest <= MAX_DIFFERENCE_MS ? newest + GAP_MS : createdAt;
}

/** New messages of one chat, under the times at which they are stored: each after those before it. */
export async function placeAtEnd<T extends ArrivingMessage>(
  db: SqliteConnection,
  chatId: string,
  messages: readonly T[],
): Promise<T[]> {
  const newest = await newestBeside(db, chatId);
  const placed: T[] = [];
  for (const message of messages) {
    const createdAt = await timeBelow(db, message, newest);
    newest.ofChat = Math.max(newest.ofChat ?? createdAt, createdAt);
    placed.push({ ...message, createdAt });
  }
  return placed;
}

/** Nothing that is older is sent once more. */
export const MAX_REPEAT_AGE_MS = 60 * DAY_MS;
/** Clocks are mostly wrong by less, and a text fails after a day. */
const MAX_LATE_MS = 12 * HOUR_MS;
/** Relay time is known that well on every phone. */
const MAX_ERROR_MS = 30_000;

/**
 * So much earlier than it was sent, in relay time, a message may stand: the clock is slow, or was so when
 * the message came.
 */
const maxEarlyMs = (): number => DAY_MS + Math.max(0, inRelayTime(0));

type Gap = {
  /** When its sender wrote the text before it that is here; 0 where that isn't known. */
  since: number;
  /** When its sender wrote the text that told us of it. */
  namedAt: number;
};

/**
 * In relay time. Without ends when nobody has named it. A text names the one that left last: that may have been
 * sent once more by then, and be older than others that are here.
 */
async function gapOf(
  db: SqliteConnection,
  { id, chatId, senderId = null }: ArrivingMessage,
  after: string | null,
  missedAt: number | null,
): Promise<Gap> {
  const row = await db.first<Gap>(
    `SELECT named_at AS namedAt, CASE WHEN since > ?4 OR EXISTS (SELECT 1 FROM messages
         WHERE id = ?5 AND chat_id = ?1 AND sender_id = ?2 AND ${SENT_AT} < since - ${MAX_ERROR_MS})
       THEN 0 ELSE since END AS since
     FROM text_gaps, json_each(names)
     WHERE chat_id = ?1 AND sender_id = ?2 AND value = ?3 AND named_at IS NOT NULL
     ORDER BY named_at LIMIT 1`,
    [chatId, senderId, id, missedAt, after],
  );
  return row ?? { since: 0, namedAt: Number.POSITIVE_INFINITY };
}

/**
 * When a message was sent first that its sender sends once more, in relay time: between those that the
 * same one had sent before and after it, and before the one that has named it as missing, whatever time is
 * told. Null for what is too old to be repeated.
 */
export async function firstSentAt(
  db: SqliteConnection,
  message: ArrivingMessage,
  { writtenAt, after, afterWrittenAt }: FormerPlace,
  missedAt: number | null,
): Promise<number | null> {
  const { chatId, senderId = null } = message;
  const sentAgainAt = relayTimeOf(message);
  const gap = await gapOf(db, message, after, missedAt);
  const sentFirstAt = Math.min(
    Math.max(writtenAt, gap.since), // a relay may have told the writer an earlier time
    sentAgainAt,
    missedAt ?? sentAgainAt, // later than it was written, if an earlier repeat couldn't be read
    gap.namedAt - 1,
  );
  // What had left before that is older, also where the writer doesn't have it any more. But the one before it
  // may have failed, and was sent by hand a day after it was written, or later.
  const byHandAt =
    afterWrittenAt === undefined ? sentFirstAt + MAX_LATE_MS : afterWrittenAt + DAY_MS;
  const row = await db.first<{ before: number; next: number | null }>(
    `WITH one AS (
       SELECT coalesce((SELECT max(${SENT_AT}, ?4 - ${MAX_ERROR_MS}) FROM messages
         WHERE id = ?3 AND chat_id = ?1 AND sender_id = ?2 AND ${SENT_AT} < ?5), ?4) AS before)
     SELECT before,
       (SELECT ${SENT_AT} FROM messages
        WHERE chat_id = ?1 AND created_at > before - ${maxEarlyMs()} AND sender_id = ?2
          AND ${SENT_AT} > before
        ORDER BY created_at, rowid LIMIT 1) AS next
     FROM one`,
    [chatId, senderId, after, sentFirstAt, byHandAt],
  );
  const { before = 0, next = null } = row ?? {};
  const latest = next === null ? sentAgainAt : next - 1;
  const sentAt = Math.max(before, Math.min(sentFirstAt, latest));
  const now = Math.min(relayNow(), Date.now()); // a relay may lie about the time
  return sentAt > now - MAX_REPEAT_AGE_MS ? sentAt : null;
}

/** `sentAt`: in relay time. */
export const hasNewerOfSender = async (
  db: SqliteConnection,
  { chatId, senderId = null }: ArrivingMessage,
  sentAt: number,
): Promise<boolean> =>
  (await db.first(
    `SELECT 1 FROM messages
     WHERE chat_id = ?1 AND created_at > ?2 - ${maxEarlyMs()} AND sender_id = ?3
       AND ${SENT_AT} > ?2 LIMIT 1`,
    [chatId, sentAt, senderId],
  )) !== null;

/**
 * The older ones may stand under a later time than their own, even days later where they were sent once
 * more: then it follows the last of them. The newer ones may stand under an earlier one.
 */
async function timeOfLate(db: SqliteConnection, message: ArrivingMessage): Promise<number> {
  const { chatId, senderId = null, createdAt } = message;
  const row = await db.first<{ older: number | null; next: number | null }>(
    `WITH own AS (
       SELECT created_at AS place, ${SENT_AT} AS sent_first_at FROM messages
       WHERE chat_id = ?1 AND created_at > ?2 - ${maxEarlyMs()} AND sender_id = ?3),
     before AS (SELECT max(place) AS older FROM own WHERE sent_first_at <= ?2)
     SELECT older,
       (SELECT min(place) FROM own WHERE (older IS NULL OR place > older) AND sent_first_at > ?2) AS next
     FROM before`,
    [chatId, relayTimeOf(message), senderId],
  );
  const { older = null, next = null } = row ?? {};
  const isBelowOlder = older === null || older <= createdAt;
  if (isBelowOlder && (next === null || next > createdAt)) return createdAt;
  if (older === null) return (next ?? createdAt) - GAP_MS;
  const roomMs = next === null ? GAP_MS : Math.floor((next - older) / 2);
  return older + Math.min(GAP_MS, roomMs);
}
