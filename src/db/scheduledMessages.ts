/*
 * Keeps a queue of things to send, one row each, from `pending` to `sent` or `failed`. A finished
 * row stays in the table, out of `loadPendingScheduled` but still in `loadAllScheduled`, until
 * `deleteScheduled` removes it. Nothing here sends or looks at the clock: the caller compares
 * `sendAt`, counts the tries and reports the outcome. Updates go by id, and one for a row that is
 * gone changes nothing.
 */
import type { ScheduledMessage } from "@/types/queue";
import { withDb } from "./core";
import { flag, replaceRow } from "./rows";

/** Messages and posts to be sent later. Payload and options come sealed and are stored as given. */

type ScheduledRow = {
  id: string;
  recipient_orvel_id: string;
  encrypted_payload: string;
  send_at: number;
  created_at: number;
  status: ScheduledMessage["status"];
  retry_count: number;
  /**
   * Null in both this and `channel_id` marks a message to one person; either of them set makes it
   * a post.
   */
  group_id: string | null;
  post_meta: string | null;
  channel_id: string | null;
  /**
   * 1 or 0, as SQLite has no booleans.
   */
  unanswered: number;
};

/**
 * Null columns become undefined, to fit the optional fields. `isUnanswered` is true or undefined,
 * never false: 0 gives `false || undefined`.
 */
const toScheduled = (row: ScheduledRow): ScheduledMessage => ({
  id: row.id,
  recipientOrvelId: row.recipient_orvel_id,
  encryptedPayload: row.encrypted_payload,
  sendAt: row.send_at,
  createdAt: row.created_at,
  status: row.status,
  retryCount: row.retry_count,
  isUnanswered: row.unanswered === 1 || undefined,
  groupId: row.group_id ?? undefined,
  postMeta: row.post_meta ?? undefined,
  channelId: row.channel_id ?? undefined,
});

/**
 * `isUnanswered` isn't written here. Saving the same id again therefore leaves the stored flag as
 * `setScheduledUnanswered` last set it.
 */
export const saveScheduled = (message: ScheduledMessage): Promise<void> =>
  withDb((db) =>
    replaceRow(db, "scheduled_messages", {
      id: message.id,
      recipient_orvel_id: message.recipientOrvelId,
      encrypted_payload: message.encryptedPayload,
      send_at: message.sendAt,
      created_at: message.createdAt,
      status: message.status,
      retry_count: message.retryCount,
      group_id: message.groupId ?? null,
      post_meta: message.postMeta ?? null,
      channel_id: message.channelId ?? null,
    }),
  );

export const loadPendingScheduled = (): Promise<ScheduledMessage[]> =>
  withDb(async (db) => {
    // Includes those whose time hasn't come yet; the earliest stands first.
    const pending = "SELECT * FROM scheduled_messages WHERE status = 'pending' ORDER BY send_at";
    return (await db.all<ScheduledRow>(pending)).map(toScheduled);
  });

export const loadAllScheduled = (): Promise<ScheduledMessage[]> =>
  withDb(async (db) => {
    const all = "SELECT * FROM scheduled_messages ORDER BY send_at";
    return (await db.all<ScheduledRow>(all)).map(toScheduled);
  });

/** Null once it has been cancelled. */
export const getScheduled = (id: string): Promise<ScheduledMessage | null> =>
  withDb(async (db) => {
    const row = await db.first<ScheduledRow>("SELECT * FROM scheduled_messages WHERE id = ?", [id]);
    return row && toScheduled(row);
  });

export const setScheduledUnanswered = (id: string, isUnanswered: boolean): Promise<void> =>
  withDb(async (db) => {
    await db.run("UPDATE scheduled_messages SET unanswered = ? WHERE id = ?", [
      flag(isUnanswered),
      id,
    ]);
  });

/** The text of a message isn't kept here: its bubble may have to disappear. Posts keep theirs. */
const WITHOUT_TEXT =
  "post_meta = CASE WHEN group_id IS NULL AND channel_id IS NULL THEN NULL ELSE post_meta END";

export const markScheduledSent = (id: string): Promise<void> =>
  withDb(async (db) => {
    // Drops `post_meta` in the same statement that changes the status, so there is no moment when
    // a sent message still has its text. A row with group "g" keeps it; one with neither group nor
    // channel gets null.
    const sent = `UPDATE scheduled_messages SET status = 'sent', ${WITHOUT_TEXT} WHERE id = ?`;
    await db.run(sent, [id]);
  });

export const markScheduledFailed = (id: string, retryCount: number): Promise<void> =>
  withDb(async (db) => {
    const failed = `UPDATE scheduled_messages SET status = 'failed', retry_count = ?, ${WITHOUT_TEXT}
                    WHERE id = ?`;
    // `WITHOUT_TEXT` has no placeholders, so the values follow the two question marks: count, then
    // id.
    await db.run(failed, [retryCount, id]);
  });

/** Stores the count that the caller has worked out. */
export const incrementScheduledRetry = (id: string, retryCount: number): Promise<void> =>
  withDb(async (db) => {
    // The status isn't touched, so the message stays pending and comes up again with the next
    // load.
    await db.run("UPDATE scheduled_messages SET retry_count = ? WHERE id = ?", [retryCount, id]);
  });

export const deleteScheduled = (id: string): Promise<void> =>
  withDb(async (db) => {
    // Works in any status, so it serves to cancel a pending message as well as to clear a finished
    // one.
    await db.run("DELETE FROM scheduled_messages WHERE id = ?", [id]);
  });
