import { inRelayTime, relayNow } from "@/net/relayClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import type { NewJob } from "@/types/queue";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { writeOutboxJob } from "../outbox";
import { isRepeatedOften } from "./repeatLimit";

/**
 * Own messages that were deleted for everyone. A phone that couldn't read that still shows them, and so does
 * one whose user has gone back to an older backup: it is told once more, also when the chat is gone here.
 */

/** As it goes into a backup, and comes back. */
export type TakenBack = {
  messageId: string;
  peerId: string;
  /** In relay time. */
  deletedAt: number;
};

/** Of the job that tells it: one for each message. */
export const deletionJobId = (messageId: string): string => `delete ${messageId}`;

/** Together with the job that tells it. */
export const takeBack = (messageId: string, job: NewJob): Promise<void> =>
  withDb((db) =>
    inTransaction(db, async () => {
      const peerId = job.recipientOrvelId;
      await addTakenBack(db, [{ messageId, peerId, deletedAt: relayNow() }]);
      await writeOutboxJob(db, job);
    }),
  );

/** The ids of those that a peer may have to be told once more. `since`: by this phone's clock. */
export const loadTakenBackOf = (peerId: string, since: number): Promise<string[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: string }>(
      `SELECT message_id AS id FROM taken_back WHERE peer_id = ?1 AND deleted_at > ?2
         AND NOT ${isRepeatedOften("?1", `'${deletionJobId("")}' || message_id`)}
       ORDER BY deleted_at`,
      [peerId, inRelayTime(since)],
    );
    return rows.map(({ id }) => id);
  });

export const loadTakenBack = (): Promise<TakenBack[]> =>
  withDb((db) =>
    db.all<TakenBack>(
      `SELECT message_id AS messageId, peer_id AS peerId, deleted_at AS deletedAt FROM taken_back`,
    ),
  );

export async function addTakenBack(
  db: SqliteConnection,
  messages: readonly TakenBack[],
): Promise<void> {
  for (const { messageId, peerId, deletedAt } of messages) {
    await db.run("INSERT INTO taken_back VALUES (?, ?, ?) ON CONFLICT DO NOTHING", [
      messageId,
      peerId,
      deletedAt,
    ]);
  }
}
