import type { SqliteConnection, SqlRow } from "@/platform/sqlite/types";
import type { DeliveryStatus } from "@/types/message";
import type { JobEnd, NewJob, OutboxJob } from "@/types/queue";
import { inTransaction } from "./connection/transaction";
import { withDb } from "./core";
import { decryptBody, encryptBody } from "./fieldEnvelope";
import { IS_CLEARED } from "./messages/clearedChats";
import { advanceDelivery } from "./messages/deliveryStatus";
import { flag, replaceRow, replaceRows } from "./rows";
import { noteWakeUp } from "./wakeUps";

/** One job for each recipient of an outgoing message, until a relay has accepted it. */

type OutboxRow = {
  job_id: string;
  msg_id: string;
  recipient_orvel_id: string;
  recipient_pubkey_b64: string;
  payload: string;
  kind: OutboxJob["kind"];
  group_id: string | null;
  created_at: number;
  attempts: number;
  next_attempt_at: number | null;
  bubble_id: string | null;
  payload_id: string | null;
  is_repeat: number;
  failing_since: number | null;
  holds_others: number;
};

const toJob = async (row: OutboxRow): Promise<OutboxJob> => ({
  jobId: row.job_id,
  msgId: row.msg_id,
  recipientOrvelId: row.recipient_orvel_id,
  recipientPubkeyB64: row.recipient_pubkey_b64,
  payload: row.payload_id ? "" : await decryptBody(row.payload),
  payloadId: row.payload_id ?? undefined,
  kind: row.kind,
  groupId: row.group_id,
  createdAt: row.created_at,
  attempts: row.attempts,
  nextAttemptAt: row.next_attempt_at ?? 0,
  holdsOthers: row.holds_others === 1,
  failingSince: row.failing_since ?? undefined,
  bubbleId: row.bubble_id,
  isRepeat: row.is_repeat === 1,
});

const JOB_COLUMNS = `outbox.*, EXISTS (SELECT 1 FROM messages
  WHERE id = bubble_id AND delivery_status IN ('sent', 'delivered', 'read')) AS is_repeat`;

/** By recipient: what was written before the clock was put back, and still waits. */
async function latestPlaces(db: SqliteConnection, now: number): Promise<Map<string, number>> {
  const rows = await db.all<{ id: string; last: number }>(
    `SELECT recipient_orvel_id AS id, max(created_at) AS last FROM outbox
     WHERE created_at > ? GROUP BY recipient_orvel_id`,
    [now],
  );
  return new Map(rows.map(({ id, last }) => [id, last]));
}

/**
 * Each behind all that waits for its recipient. A job id that exists starts over. Without a bubble the job
 * belongs to the message of its own id.
 */
async function writeJobs(db: SqliteConnection, jobs: readonly NewJob[]): Promise<void> {
  const now = Date.now();
  const isPlaced = jobs.every(({ createdAt }) => createdAt !== undefined);
  const places = isPlaced ? null : await latestPlaces(db, now);
  const rows: SqlRow[] = [];
  for (const job of jobs) {
    rows.push({
      job_id: job.jobId,
      msg_id: job.msgId,
      recipient_orvel_id: job.recipientOrvelId,
      recipient_pubkey_b64: job.recipientPubkeyB64,
      payload: job.payloadId ? "" : await encryptBody(job.payload),
      payload_id: job.payloadId ?? null,
      kind: job.kind,
      group_id: job.groupId ?? null,
      created_at: job.createdAt ?? places?.get(job.recipientOrvelId) ?? now,
      attempts: 0,
      next_attempt_at: job.notBefore ?? 0,
      bubble_id: job.bubbleId ?? job.msgId,
      holds_others: flag(job.notBefore === undefined),
      failing_since: null,
    });
  }
  await replaceRows(db, "outbox", rows); // at once: the own text shows when all of them are stored
}

export const writeOutboxJob = (db: SqliteConnection, job: NewJob): Promise<void> =>
  writeJobs(db, [job]);

/**
 * Jobs that share a payload: it is written once, under the name that they give it. One that has a payload
 * of its own keeps it.
 */
export interface JobBatch {
  payloadId: string;
  payload: string;
  jobs: readonly NewJob[];
}

export async function writeOutboxBatch(db: SqliteConnection, batch: JobBatch): Promise<void> {
  const { payloadId, jobs } = batch;
  if (jobs.some((job) => !job.payload)) {
    const payload = await encryptBody(batch.payload);
    await replaceRow(db, "outbox_payloads", { id: payloadId, payload });
  }
  await writeJobs(
    db,
    jobs.map((job) => (job.payload ? job : { ...job, payloadId })),
  );
}

export const enqueueOutboxBatch = (batch: JobBatch): Promise<void> =>
  withDb((db) => inTransaction(db, () => writeOutboxBatch(db, batch)));

/**
 * Null when the job has left meanwhile, was taken back, or tells something newer by now. Also when its
 * message has disappeared: the peer wouldn't show it, but its text would still stand in a notification.
 */
export const loadJobPayload = ({
  jobId,
  msgId,
}: Pick<OutboxJob, "jobId" | "msgId">): Promise<string | null> =>
  withDb(async (db) => {
    const row = await db.first<{ payload: string }>(
      `SELECT coalesce(shared.payload, outbox.payload) AS payload FROM outbox
       LEFT JOIN outbox_payloads AS shared ON shared.id = outbox.payload_id
       WHERE job_id = ? AND msg_id = ?
         AND NOT EXISTS (SELECT 1 FROM messages WHERE id = bubble_id AND expires_at <= ?)`,
      [jobId, msgId, Date.now()],
    );
    return row && decryptBody(row.payload);
  });

/** False when it has left meanwhile, was taken back, or begins anew. */
export const isJobWaiting = ({
  jobId,
  msgId,
}: Pick<OutboxJob, "jobId" | "msgId">): Promise<boolean> =>
  withDb(async (db) => {
    const row = await db.first("SELECT 1 FROM outbox WHERE job_id = ? AND msg_id = ?", [
      jobId,
      msgId,
    ]);
    return row !== null;
  });

/** With its bubble: `saveMessage`. */
export const enqueueOutboxJob = (job: NewJob): Promise<void> =>
  withDb((db) => writeOutboxJob(db, job));

/** For a message that took its time: false, and no job, when it was deleted meanwhile. */
export const enqueueJobOfMessage = (job: NewJob): Promise<boolean> =>
  withDb((db) =>
    inTransaction(db, async () => {
      const isThere = `SELECT 1 FROM messages WHERE id = ? AND deleted = 0 AND NOT ${IS_CLEARED}`;
      if (!(await db.first(isThere, [job.bubbleId ?? job.msgId]))) return false;
      await writeOutboxJob(db, job);
      return true;
    }),
  );

/** What is put off for longer was so by a clock that was ahead, and has been put back since. */
const LONGEST_DELAY_MS = 600_000;

const IS_DUE = `(next_attempt_at <= ?1 OR next_attempt_at > ?1 + ${LONGEST_DELAY_MS})`;

/**
 * Older jobs for the same peer come along before their time, so that nothing overtakes them. A payload
 * that can't be opened reads as "[DECRYPTION_ERROR]" and must not be sent.
 */
export const loadDueOutboxJobs = (now: number): Promise<OutboxJob[]> =>
  withDb(async (db) => {
    const rows = await db.all<OutboxRow>(
      `SELECT ${JOB_COLUMNS} FROM outbox JOIN
         (SELECT recipient_orvel_id AS peer, max(created_at) AS up_to FROM outbox
          WHERE ${IS_DUE} GROUP BY peer)
         ON peer = recipient_orvel_id
       WHERE ${IS_DUE} OR (created_at <= up_to AND holds_others)
       ORDER BY created_at, outbox.rowid`,
      [now],
    );
    return Promise.all(rows.map(toJob));
  });

/** What would come along with a new job for that peer. */
export const loadOutboxJobsBefore = (peerId: string, now: number): Promise<OutboxJob[]> =>
  withDb(async (db) => {
    const rows = await db.all<OutboxRow>(
      `SELECT ${JOB_COLUMNS} FROM outbox
       WHERE recipient_orvel_id = ?2 AND (${IS_DUE} OR holds_others) ORDER BY created_at, rowid`,
      [now, peerId],
    );
    return Promise.all(rows.map(toJob));
  });

export const loadOutboxJobs = (): Promise<OutboxJob[]> =>
  withDb(async (db) =>
    Promise.all(
      (await db.all<OutboxRow>(`SELECT ${JOB_COLUMNS} FROM outbox ORDER BY created_at`)).map(toJob),
    ),
  );

/** Of all jobs, or of those that are due later than `after`. */
export const nextOutboxDueAt = (after = -1): Promise<number | null> =>
  withDb(async (db) => {
    const row = await db.first<{ due: number | null }>(
      "SELECT min(next_attempt_at) AS due FROM outbox WHERE next_attempt_at > ?",
      [after],
    );
    return row?.due ?? null;
  });

export const deleteOutboxJob = (jobId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM outbox WHERE job_id = ?", [jobId]);
  });

/** What the end of a job tells of its bubble. */
interface BubbleEnd {
  /** False while other jobs for it are left: a message may have several recipients. */
  isTold: boolean;
  /** No relay had it before. */
  isFirst: boolean;
}

/** Deletes the job and moves its bubble on, all of it or nothing. */
export const endOutboxJob = (
  { jobId, msgId, recipientOrvelId }: Pick<OutboxJob, "jobId" | "msgId" | "recipientOrvelId">,
  bubbleId: string | null,
  status: DeliveryStatus,
  { expiresAt, needsWakeUp }: JobEnd = {},
): Promise<BubbleEnd> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await db.run("DELETE FROM outbox WHERE job_id = ? AND msg_id = ?", [jobId, msgId]);
      if (needsWakeUp !== undefined) await noteWakeUp(db, recipientOrvelId, needsWakeUp);
      if (bubbleId === null) return { isTold: false, isFirst: false };
      const isFirst = status === "sent" && (await noteLeft(db, bubbleId, expiresAt));
      if (status === "sent" && (await countJobs(db, bubbleId)) > 0) {
        return { isTold: false, isFirst };
      }
      await advanceDelivery(db, bubbleId, status);
      return { isTold: true, isFirst };
    }),
  );

/** False when it had left before: then it keeps its end. */
async function noteLeft(
  db: SqliteConnection,
  id: string,
  expiresAt: number | undefined,
): Promise<boolean> {
  const hadLeft = await db.first("SELECT 1 FROM messages WHERE id = ? AND sent_at IS NOT NULL", [
    id,
  ]);
  const end = hadLeft ? null : (expiresAt ?? null);
  const { changes } = await db.run(
    "UPDATE messages SET sent_at = ?, expires_at = coalesce(expires_at, ?) WHERE id = ?",
    [Date.now(), end, id],
  );
  return changes > 0 && !hadLeft;
}

/** For a message that is taken back. */
export async function dropJobsOfMessage(db: SqliteConnection, id: string): Promise<void> {
  await db.run("DELETE FROM outbox WHERE bubble_id = ?", [id]);
}

/** For all messages of a chat. What has no bubble there, like a deletion for everyone, still goes out. */
export async function dropJobsOfChat(db: SqliteConnection, chatId: string): Promise<void> {
  await db.run(
    `DELETE FROM outbox WHERE EXISTS
       (SELECT 1 FROM messages WHERE id = outbox.bubble_id AND chat_id = ?)`,
    [chatId],
  );
}

/** What still waits of a group's texts for these people. Gives the messages that wait for nobody else. */
export async function dropTextsTo(
  db: SqliteConnection,
  groupId: string,
  orvelIds: readonly string[],
): Promise<string[]> {
  const rows = await db.all<{ id: string }>(
    `DELETE FROM outbox WHERE group_id = ? AND recipient_orvel_id IN (SELECT value FROM json_each(?))
       AND EXISTS (SELECT 1 FROM messages WHERE id = bubble_id AND chat_id = group_id)
     RETURNING bubble_id AS id`,
    [groupId, JSON.stringify(orvelIds)],
  );
  const ended: string[] = [];
  for (const { id } of rows) {
    if ((await countJobs(db, id)) > 0) continue;
    await advanceDelivery(db, id, "sent");
    ended.push(id);
  }
  return ended;
}

/** The messages that wait for the network fail, and never leave by themselves. Gives their ids. */
export const failWaitingMessages = (chatId: string): Promise<string[]> =>
  withDb((db) =>
    inTransaction(db, async () => {
      const rows = await db.all<{ id: string }>(
        `UPDATE messages SET delivery_status = 'failed'
         WHERE id IN (SELECT bubble_id FROM outbox) AND chat_id = ? AND delivery_status = 'pending'
         RETURNING id`,
        [chatId],
      );
      await dropJobsOfChat(db, chatId);
      return rows.map(({ id }) => id);
    }),
  );

/** `holdsOthers`: later ones for the same peer don't leave before it. */
export const markOutboxAttemptFailed = (
  jobId: string,
  nextAttemptAt: number,
  holdsOthers = true,
): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      `UPDATE outbox SET attempts = attempts + 1, next_attempt_at = ?, holds_others = ?,
         failing_since = coalesce(failing_since, ?)
       WHERE job_id = ?`,
      [nextAttemptAt, flag(holdsOthers), Date.now(), jobId],
    );
  });

/** It waits for another one, and hasn't failed itself. */
export const postponeOutboxJob = (jobId: string, nextAttemptAt: number): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      `UPDATE outbox SET next_attempt_at = max(next_attempt_at, ?),
         failing_since = coalesce(failing_since, ?)
       WHERE job_id = ?`,
      [nextAttemptAt, Date.now(), jobId],
    );
  });

/** What has failed since then is due now. */
export const hurryFailingJobs = (since: number): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE outbox SET next_attempt_at = 0 WHERE failing_since > ?", [since]);
  });

/**
 * Whether one of those made since then could leave now, or has been tried in vain. What was written without a
 * network was never tried.
 */
export const hasWaitingJobs = (since: number): Promise<boolean> =>
  withDb(async (db) => {
    const waiting = `SELECT 1 FROM outbox WHERE created_at > ?
                     AND (failing_since IS NOT NULL OR next_attempt_at <= ?)`;
    return (await db.first(waiting, [since, Date.now()])) !== null;
  });

export const countOutboxJobs = (): Promise<number> =>
  withDb(async (db) => {
    const row = await db.first<{ jobs: number }>("SELECT count(*) AS jobs FROM outbox");
    return row?.jobs ?? 0;
  });

async function countJobs(db: SqliteConnection, bubbleId: string): Promise<number> {
  const row = await db.first<{ jobs: number }>(
    "SELECT count(*) AS jobs FROM outbox WHERE bubble_id = ?",
    [bubbleId],
  );
  return row?.jobs ?? 0;
}

export const countOutboxJobsForBubble = (bubbleId: string): Promise<number> =>
  withDb((db) => countJobs(db, bubbleId));
