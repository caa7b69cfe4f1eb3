import { inRelayTime } from "@/net/relayClock";
import type { Message } from "@/types/message";
import type { NewJob } from "@/types/queue";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { type JobBatch, writeOutboxBatch, writeOutboxJob } from "../outbox";
import { isExpected } from "./previousText";
import { countRepeats, isRepeatedOften } from "./repeatLimit";
import {
  IS_NEWER,
  IS_OF_IDENTITY,
  IS_OLDER,
  isShown,
  type MessageKey,
  type MessageRow,
  NEWEST_FIRST,
  readMessageRows,
  toMessages,
} from "./rows";

/** What is sent to a peer once more: it may have missed it. */

const MESSAGES_A_STEP = 100;

/** Both epoch ms. A message may leave long after it was written, and more than once. */
export interface SentSince {
  written: number;
  left: number;
  /** By chat, where it is another time. */
  leftIn?: Readonly<Record<string, number>>;
}

/**
 * Own messages of a chat that have left since then, and of which nobody knows that they were read; none
 * that waits for the peer, or has gone there often enough. Oldest first, and in steps: there may be
 * thousands.
 */
export async function forSentMessages(
  chatId: string,
  peerId: string,
  since: SentSince,
  work: (messages: readonly Message[]) => Promise<void>,
): Promise<void> {
  const left = since.leftIn?.[chatId] ?? since.left;
  let last: MessageKey | undefined = { createdAt: since.written, id: "" };
  while (last) {
    const step: SentStep = await loadSentMessages(chatId, peerId, left, last);
    if (step.messages.length > 0) {
      await work(step.messages);
      // Only now: on a full disk the same request comes again and again.
      await countRepeats(
        peerId,
        step.messages.map((message) => message.id),
      );
    }
    last = step.last;
  }
}

interface SentStep {
  messages: Message[];
  /** Where the next step begins, if there is one. */
  last?: MessageKey;
}

const loadSentMessages = (
  chatId: string,
  peerId: string,
  leftSince: number,
  { createdAt, id }: MessageKey,
): Promise<SentStep> =>
  withDb(async (db) => {
    const rows: MessageRow[] = await readMessageRows(
      db,
      `chat_id = ? AND ${IS_NEWER} AND direction = 'out' AND deleted = 0 AND ${isShown()}
       AND ${IS_OF_IDENTITY} AND (max(created_at, coalesce(sent_at, 0)) > ? OR written_at > ?)
       AND (delivery_status IN ('sent', 'delivered') OR id IN (SELECT bubble_id FROM outbox))
       AND NOT EXISTS (SELECT 1 FROM outbox
         WHERE bubble_id = messages.id AND recipient_orvel_id = ?)
       AND NOT ${isRepeatedOften("?", "messages.id")}
       ORDER BY created_at, rowid LIMIT ${MESSAGES_A_STEP}`,
      // What stands there by a clock that was behind has left later than it seems.
      [chatId, createdAt, id, leftSince, inRelayTime(leftSince), peerId, peerId],
    );
    const messages = await toMessages(rows);
    const last = rows.length === MESSAGES_A_STEP ? rows.at(-1) : undefined;
    return { messages, ...(last && { last: { createdAt: last.created_at, id: last.id } }) };
  });

/** So close to the message before it stands what is written before a relay has told of a clock put back. */
const UNTOLD_MS = 5 * 60_000;

/**
 * The earlier one of what was noted then and what the clocks say now: a relay may have lied about its time.
 * But no earlier than what the user had written there before.
 */
export const writtenAt = ({
  chatId,
  createdAt,
}: Pick<Message, "chatId" | "createdAt">): Promise<number> =>
  withDb(async (db) => {
    const row = await db.first<{ time: number | null }>(
      `SELECT max(min(coalesce(written_at, created_at + ?1), created_at + ?1)) AS time FROM messages
       WHERE chat_id = ?2 AND direction = 'out' AND created_at > ?3 - ${UNTOLD_MS} AND created_at <= ?3`,
      [inRelayTime(0), chatId, createdAt],
    );
    return row?.time ?? inRelayTime(createdAt);
  });

type SentBefore = {
  id: string;
  type: string | null;
  createdAt: number;
  /** The last one until then that the peer can be told to look for. */
  expectedId: string | null;
};

/** The own message before it in its chat. Not one that left after it, as a photo that took its time. */
export const sentBefore = ({ chatId, createdAt, id }: Message): Promise<SentBefore | null> =>
  withDb((db) =>
    db.first(
      `SELECT id, type, created_at AS createdAt,
         (SELECT id FROM messages
          WHERE chat_id = before.chat_id AND (created_at, rowid) <= (before.created_at, before.place)
            AND direction = 'out' AND ${isExpected()}
          ORDER BY ${NEWEST_FIRST} LIMIT 1) AS expectedId
       FROM (SELECT *, rowid AS place FROM messages
         WHERE chat_id = ? AND ${IS_OLDER} AND direction = 'out' AND deleted = 0 AND ${isShown()}
           AND coalesce(sent_at <= (SELECT sent_at FROM messages WHERE id = ?), 1)
         ORDER BY ${NEWEST_FIRST} LIMIT 1) AS before`,
      [chatId, createdAt, id, id],
    ),
  );

/** All of them or none. */
export const enqueueTogether = (all: readonly (NewJob | JobBatch)[]): Promise<void> =>
  withDb((db) =>
    inTransaction(db, async () => {
      for (const one of all) {
        await ("jobs" in one ? writeOutboxBatch(db, one) : writeOutboxJob(db, one));
      }
    }),
  );

/**
 * Lets the messages that wait for the peer begin anew, in their order. Gives a time before all of them. One
 * that is leaving at this moment, for where nobody may get it, leaves once more: its end doesn't find the job.
 * What has never left in all the time since `since` is too late, and stays so: newer ones may have left.
 */
export const restartJobsTo = (peerId: string, since: number): Promise<number> =>
  withDb(async (db) => {
    const now = Date.now();
    const { changes } = await db.run(
      `UPDATE outbox SET job_id = lower(hex(randomblob(16))), created_at = ?1 - place
       FROM (SELECT job_id AS id, row_number() OVER (ORDER BY created_at DESC, rowid DESC) AS place
             FROM outbox WHERE recipient_orvel_id = ?2
               AND EXISTS (SELECT 1 FROM messages WHERE messages.id = bubble_id
                 AND (outbox.created_at > ?3 OR delivery_status IN ('sent', 'delivered', 'read'))))
       WHERE job_id = id`,
      [now, peerId, since],
    );
    return now - changes - 1;
  });
