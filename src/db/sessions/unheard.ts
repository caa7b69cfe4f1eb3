import type { SqliteConnection } from "@/platform/sqlite/types";
import { withDb } from "../core";
import { deletionJobId } from "../messages/takenBack";

/**
 * Since when a peer may have missed what we write: it has lost the session, perhaps with its phone. That
 * is noted until the peer tells its mailboxes, for what is repeated before may go astray too.
 */

/**
 * A `read_at` later than this is from a clock that has been put back since. It doesn't count, or it
 * would hold off the peer's new sessions for as long as the clock was ahead.
 */
export const latestReadAt = (): number => Date.now() + 10 * 60_000;

/** What it may have missed first counts. */
export async function writeUnheard(
  db: SqliteConnection,
  peerId: string,
  since: number,
): Promise<void> {
  await db.run(
    `INSERT INTO unheard_peers (orvel_id, since) VALUES (?, ?)
     ON CONFLICT (orvel_id) DO UPDATE SET since = min(since, excluded.since)`,
    [peerId, since],
  );
}

export const noteUnheard = (peerId: string, since: number): Promise<void> =>
  withDb((db) => writeUnheard(db, peerId, since));

/** With the peers to whom something has yet to be repeated: a new phone of ours wouldn't know of it. */
export const loadUnheard = (): Promise<Record<string, number>> =>
  withDb(async (db) => {
    const rows = await db.all<{ orvel_id: string; since: number }>(
      `SELECT orvel_id, min(since) AS since FROM
         (SELECT orvel_id, since FROM unheard_peers
          UNION ALL SELECT recipient_orvel_id, messages.created_at
          FROM outbox JOIN messages ON messages.id = bubble_id
          WHERE delivery_status IN ('sent', 'delivered')
          UNION ALL SELECT peer_id, outbox.created_at
          FROM outbox JOIN taken_back ON job_id = '${deletionJobId("")}' || message_id)
       GROUP BY orvel_id`,
    );
    return Object.fromEntries(rows.map(({ orvel_id, since }) => [orvel_id, since]));
  });

export const forgetUnheard = (peerId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM unheard_peers WHERE orvel_id = ?", [peerId]);
  });

type Hearing = {
  /** Null: nothing is noted. */
  unheardSince: number | null;
  /** When the relay got the peer's latest message that was read, in whatever session; 0 when none was. */
  readAt: number;
  /** What we wrote until then the peer has surely read. */
  heardAt: number;
};

export const loadHearing = (peerId: string): Promise<Hearing> =>
  withDb(async (db) => {
    const row = await db.first<Hearing>(
      `SELECT (SELECT since FROM unheard_peers WHERE orvel_id = ?1) AS unheardSince,
              coalesce(max(CASE WHEN read_at <= ?2 THEN read_at END), 0) AS readAt,
              coalesce(max(CASE WHEN heard_at <= ?2 THEN heard_at END), 0) AS heardAt
       FROM (SELECT read_at, coalesce(heard_at, read_at) AS heard_at
             FROM ratchet_sessions WHERE orvel_id = ?1
             UNION ALL SELECT read_at, coalesce(heard_at, read_at)
             FROM former_sessions WHERE orvel_id = ?1)`,
      [peerId, latestReadAt()],
    );
    return row ?? { unheardSince: null, readAt: 0, heardAt: 0 };
  });
