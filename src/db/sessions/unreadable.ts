import { withDb } from "../core";

/**
 * Envelopes that can't be read here stand among the handled ones, with the time at which they were first
 * seen. Nobody knows who sent them.
 */

const NO_SENDER = "";

/** Epoch ms; null for one that wasn't noted. */
export const unreadableSince = (nonce: string): Promise<number | null> =>
  withDb(async (db) => {
    const row = await db.first<{ since: number }>(
      "SELECT handled_at AS since FROM handled_envelopes WHERE sender_id = ? AND envelope_id = ?",
      [NO_SENDER, nonce],
    );
    return row?.since ?? null;
  });

/** The first time counts, which this gives, unless the clock has been put back behind it. */
export const noteUnreadable = (nonce: string): Promise<number> =>
  withDb(async (db) => {
    const now = Date.now();
    const row = await db.first<{ since: number }>(
      `INSERT INTO handled_envelopes (sender_id, envelope_id, handled_at) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET handled_at = min(handled_at, excluded.handled_at)
       RETURNING handled_at AS since`,
      [NO_SENDER, nonce, now],
    );
    return row?.since ?? now;
  });
