import type { SqliteConnection } from "@/platform/sqlite/types";

/**
 * The ids of envelopes that were handled, and the nonces of their messages, by sender: both are the
 * senders' choice. They are written together with what handling an envelope changed, so that a repeat
 * finds both or neither.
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

/** Those of the names that were noted. */
export async function findHandledEnvelopes(
  db: SqliteConnection,
  senderId: string,
  names: readonly string[],
): Promise<Set<string>> {
  const rows = await db.all<{ envelope_id: string }>(
    `SELECT envelope_id FROM handled_envelopes
     WHERE sender_id = ? AND envelope_id IN (SELECT value FROM json_each(?))`,
    [senderId, JSON.stringify(names)],
  );
  return new Set(rows.map((row) => row.envelope_id));
}

export async function noteHandledEnvelopes(
  db: SqliteConnection,
  senderId: string,
  envelopeIds: readonly string[],
): Promise<void> {
  await db.run(
    `INSERT INTO handled_envelopes (sender_id, envelope_id, handled_at)
     SELECT ?, value, ? FROM json_each(?) WHERE true ON CONFLICT DO NOTHING`,
    [senderId, Date.now(), JSON.stringify(envelopeIds)],
  );
}

/** Under this name it is noted when something was sent that couldn't be read, and will come once more. */
export const missedName = (envelopeId: string): string => `missed ${envelopeId}`;

/** `sentAt`: in relay time, for this phone's clock may be set until it comes once more. The first time counts. */
export async function noteMissed(
  db: SqliteConnection,
  senderId: string,
  { id, sentAt }: { id: string; sentAt: number },
): Promise<void> {
  await db.run(
    `INSERT INTO handled_envelopes (sender_id, envelope_id, handled_at) VALUES (?, ?, ?)
     ON CONFLICT DO NOTHING`,
    [senderId, missedName(id), sentAt],
  );
}

/** In relay time. */
export async function missedSince(
  db: SqliteConnection,
  senderId: string,
  envelopeId: string,
): Promise<number | null> {
  const row = await db.first<{ handled_at: number }>(
    "SELECT handled_at FROM handled_envelopes WHERE sender_id = ? AND envelope_id = ?",
    [senderId, missedName(envelopeId)],
  );
  return row?.handled_at ?? null;
}
