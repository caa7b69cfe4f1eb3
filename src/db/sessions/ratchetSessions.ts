/*
 * Keeps the current ratchet session of each peer, encrypted before it is written and decrypted
 * after it is read.
 */
import { withDb } from "../core";
import { decryptSecretOrNull, encryptBody } from "../fieldEnvelope";

/** One current session for each peer. What receiving keeps beside it: `receivedSessions.ts`. */
export const saveRatchetSession = (orvelId: string, session: string): Promise<void> =>
  withDb(async (db) => {
    // On a conflict only `state_json` changes. INSERT OR REPLACE would write the whole row anew
    // and lose its `read_at` and `heard_at`.
    await db.run(
      `INSERT INTO ratchet_sessions (orvel_id, state_json) VALUES (?, ?)
       ON CONFLICT (orvel_id) DO UPDATE SET state_json = excluded.state_json`,
      [orvelId, await encryptBody(session)],
    );
  });

export const hasSessionWithAny = (orvelIds: readonly string[]): Promise<boolean> =>
  withDb(async (db) => {
    // The list is bound as one JSON array, whatever its length. An empty one matches no row, which
    // gives false.
    const row = await db.first(
      "SELECT 1 FROM ratchet_sessions WHERE orvel_id IN (SELECT value FROM json_each(?)) LIMIT 1",
      [JSON.stringify(orvelIds)],
    );
    return row !== null;
  });

/** Null also for a session that can't be opened. */
export const loadRatchetSession = (orvelId: string): Promise<string | null> =>
  withDb(async (db) => {
    const row = await db.first<{ state_json: string }>(
      "SELECT state_json FROM ratchet_sessions WHERE orvel_id = ?",
      [orvelId],
    );
    return row && decryptSecretOrNull(row.state_json);
  });
