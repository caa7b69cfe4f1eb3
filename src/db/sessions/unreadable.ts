import type { SqliteConnection } from "@/platform/sqlite/types";
import { DAY_MS } from "@/utils/durations";
import { withDb } from "../core";

/**
 * Envelopes that can't be read here stand among the handled ones, with the time at which they were first
 * seen. Nobody knows who sent them.
 */

const NO_SENDER = "";
/** Anybody can send any number. */
const MAX_NOTED = 5_000;
/** Older ones make room: most have been dropped. */
const OF_USE_MS = 2 * DAY_MS;

const seenAt = async (db: SqliteConnection, nonce: string): Promise<number | null> => {
  const row = await db.first<{ handled_at: number }>(
    "SELECT handled_at FROM handled_envelopes WHERE sender_id = ? AND envelope_id = ?",
    [NO_SENDER, nonce],
  );
  return row?.handled_at ?? null;
};

/** Epoch ms; null for one that wasn't noted. */
export const unreadableSince = (nonce: string): Promise<number | null> =>
  withDb((db) => seenAt(db, nonce));

/** The first time counts, which this gives. */
export const noteUnreadable = (nonce: string): Promise<number> =>
  withDb(async (db) => {
    const now = Date.now();
    const since = await seenAt(db, nonce);
    if (since !== null && since <= now) return since; // else the clock was put back
    const noted = await db.first<{ count: number }>(
      "SELECT COUNT(*) AS count FROM handled_envelopes WHERE sender_id = ?",
      [NO_SENDER],
    );
    if (noted && noted.count >= MAX_NOTED) {
      await db.run("DELETE FROM handled_envelopes WHERE sender_id = ? AND handled_at < ?", [
        NO_SENDER,
        now - OF_USE_MS,
      ]);
    }
    await db.run(
      `INSERT INTO handled_envelopes (sender_id, envelope_id, handled_at)
       SELECT ?1, ?2, ?3
       WHERE (SELECT COUNT(*) FROM handled_envelopes WHERE sender_id = ?1) < ?4
       ON CONFLICT DO UPDATE SET handled_at = excluded.handled_at`,
      [NO_SENDER, nonce, now, MAX_NOTED],
    );
    return now;
  });
