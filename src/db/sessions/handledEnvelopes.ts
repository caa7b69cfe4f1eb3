import type { SqliteConnection } from "@/platform/sqlite/types";

/**
 * The ids of envelopes that were handled, by sender: ids are the senders' choice. They are written
 * together with what handling an envelope changed, so that a repeat finds both or neither.
 */

/** `names`: those under which it may have been noted. */
export async function isEnvelopeHandled(
  db: SqliteConnection,
  senderId: string,
  names: readonly [string, string],
): Promise<boolean> {
  const row = await db.first(
    "SELECT 1 FROM handled_envelopes WHERE sender_id = ? AND envelope_id IN (?, ?)",
    [senderId, ...names],
  );
  return row !== null;
}

export async function noteHandledEnvelope(
  db: SqliteConnection,
  senderId: string,
  envelopeId: string,
): Promise<void> {
  await db.run(
    `INSERT INTO handled_envelopes (sender_id, envelope_id, handled_at) VALUES (?, ?, ?)
     ON CONFLICT DO NOTHING`,
    [senderId, envelopeId, Date.now()],
  );
}
