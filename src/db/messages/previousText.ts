import type { Message } from "@/types/message";
import { DAY_MS } from "@/utils/durations";
import { withDb } from "../core";
import { perProfile } from "../perProfile";
import { MAX_REPEAT_AGE_MS } from "./placeInChat";
import { IS_OF_IDENTITY, isShown, NEWEST_FIRST } from "./rows";

/**
 * Each text names the one before it, so that its reader notices when a relay has lost that, and asks for
 * it.
 */

/** Of an own message, also while it waits in the outbox. A call is noted as a text that never leaves. */
const HAS_LEFT = `(EXISTS (SELECT 1 FROM outbox WHERE bubble_id = messages.id)
  OR (delivery_status IN ('sent', 'delivered', 'read') AND (sent_at IS NOT NULL OR type <> 'text')))`;

/** An own message that can be had again. What disappears soon may be over before it is read. */
export const isExpected = (): string => `(deleted = 0 AND ${isShown()} AND attachments IS NOT '[]'
  AND ${IS_OF_IDENTITY}
  AND created_at > ${Date.now() - MAX_REPEAT_AGE_MS}
  AND coalesce(lifetime_ms, expires_at - created_at, ${DAY_MS} + 1) > ${DAY_MS}
  AND ${HAS_LEFT})`;

/** By chat: for which message this was asked last. It may stand above others, as a photo that took its time. */
const latest = perProfile(() => new Map<string, string>());

/** Among so many it is looked for when the app has begun anew. */
const MAX_OVERTAKEN = 50;

/** What waits leaves after all that has left. A time yet to come is of a clock that was ahead. */
const findLatest = (isCandidate: string): string => `
  SELECT id FROM (
    SELECT id, created_at, rowid AS place,
      CASE WHEN sent_at <= ${Date.now()} THEN max(created_at, sent_at) ELSE created_at END AS left_at,
      (SELECT max(created_at) FROM outbox WHERE bubble_id = messages.id AND sent_at IS NULL) AS waits_since
    FROM messages WHERE ${isCandidate} ORDER BY ${NEWEST_FIRST} LIMIT ${MAX_OVERTAKEN})
  ORDER BY waits_since DESC, left_at DESC, created_at DESC, place DESC LIMIT 1`;

/**
 * The id that a text names which is about to get its place in the outbox. The caller sends nothing else to
 * the chat until it has that.
 */
export function previousText({
  chatId,
  id,
}: Pick<Message, "chatId" | "id">): Promise<string | undefined> {
  const latestId = latest().get(chatId);
  latest().set(chatId, id);
  return withDb(async (db) => {
    const isCandidate = `chat_id = ? AND direction = 'out' AND id <> ? AND ${isExpected()}`;
    const find = (sql: string, values: readonly string[] = []) =>
      db.first<{ id: string }>(sql, [chatId, id, ...values]);
    const known =
      latestId &&
      (await find(`SELECT id FROM messages WHERE ${isCandidate} AND id = ?`, [latestId]));
    return (known || (await find(findLatest(isCandidate))))?.id;
  });
}

/**
 * For a message that is about to leave after others that were written later: the last one before it that has
 * left. Null when it leaves in its turn, or none has left before it. It goes by where they stand here, which
 * isn't always the time of writing: an answer stands below its question though the clock is behind.
 */
export const lastBeforeOvertaken = ({
  chatId,
  id,
}: Pick<Message, "chatId" | "id">): Promise<string | null> =>
  withDb(async (db) => {
    const find = (sign: "<" | ">") =>
      db.first<{ id: string }>(
        `SELECT id FROM messages WHERE chat_id = ? AND direction = 'out' AND ${isShown()} AND ${HAS_LEFT}
           AND (created_at, rowid) ${sign} (SELECT created_at, rowid FROM messages WHERE id = ?)
         ORDER BY ${NEWEST_FIRST} LIMIT 1`,
        [chatId, id],
      );
    const isOvertaken = (await find(">")) !== null;
    return isOvertaken ? ((await find("<"))?.id ?? null) : null;
  });

/** Whether an own text in a group is from before that member came: it isn't for them. */
export const isFromBeforeMember = (id: string, memberId: string): Promise<boolean> =>
  withDb(async (db) => {
    const row = await db.first(
      `SELECT 1 FROM messages JOIN group_members ON group_id = chat_id
       WHERE id = ? AND orvel_id = ? AND created_at < known_since`,
      [id, memberId],
    );
    return row !== null;
  });
