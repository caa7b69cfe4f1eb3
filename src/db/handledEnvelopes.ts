import type { SqliteConnection } from "@/platform/sqlite.types";
import { DAY_MS } from "@/utils/durations";

/**
 * The ids of envelopes that were handled, by sender: ids are the senders' choice. They are written
 * together with what handling an envelope changed, so that a repeat finds both or neither.
 */

/** Longer than any relay keeps an envelope. */
const KEPT_MS = 32 * DAY_MS;

export async function isEnvelopeHandled(
  db: SqliteConnection,
  senderId: string,
  envelopeId: string,
): Promise<boolean> {
  const row = await db.first(
    "SELECT 1 FROM handled_envelopes WHERE sender_id = ? AND envelope_id = ?",
    [senderId, envelopeId],
  );
  return row !== null;
}

export async function noteHandledEnvelope(
  db: SqliteConnection,
  senderId: string,
  envelopeId: string,
  now = Date.now(),
): Promise<void> {
  await db.run("DELETE FROM handled_envelopes WHERE handled_at < ?", [now - KEPT_MS]);
  await db.run(
    `INSERT INTO handled_envelopes (sender_id, envelope_id, handled_at) VALUES (?, ?, ?)
     ON CONFLICT DO NOTHING`,
    [senderId, envelopeId, now],
  );
}
