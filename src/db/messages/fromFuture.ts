import { inRelayTime, relayNow } from "@/net/relayClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { DAY_MS } from "@/utils/durations";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { forgetFuturePast } from "./pastTexts";

/** Clocks of phones and relays differ by less. */
const MARGIN_MS = 10 * 60_000;

/** Also those without a bubble: what is written later waits behind them, and would never fail. */
async function bringBackJobs(db: SqliteConnection, now: number): Promise<void> {
  await db.run(
    `UPDATE outbox SET created_at = created_at - (SELECT max(created_at) FROM outbox) + ?1
     WHERE created_at > ?2`,
    [now, now + MARGIN_MS],
  );
}

/**
 * Of what came or was written while the relay's clock was ahead, or seemed to be after the phone's was set
 * right: what is sent once more goes by these times. `now`: the later one of both clocks, or a relay that is
 * behind would spoil the right ones.
 */
async function mendRelayTimes(db: SqliteConnection, now: number): Promise<void> {
  await db.run(
    `UPDATE messages SET sent_at = min(created_at + ?1, ?2)
     WHERE created_at > ?3 AND direction = 'in' AND sent_at > ?4`,
    [inRelayTime(0), relayNow(), now - DAY_MS, now + MARGIN_MS],
  );
  await db.run(
    `UPDATE messages SET written_at = min(created_at + ?1, ?2)
     WHERE created_at > ?3 AND written_at > ?4`,
    [inRelayTime(0), relayNow(), now - DAY_MS, now + MARGIN_MS],
  );
}

/**
 * What was stored while the clock was ahead comes back to the present, in its order: later messages
 * would stand above it, and one that disappears would be there for days. Gives the chats that change.
 */
export const bringBackFromFuture = (now = Date.now()): Promise<string[]> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await mendRelayTimes(db, now);
      await forgetFuturePast(db);
      await bringBackJobs(db, now);
      const newest = await db.first<{ time: number | null }>(
        "SELECT max(created_at) AS time FROM chat_previews",
      );
      const aheadMs = (newest?.time ?? 0) - now;
      if (aheadMs <= MARGIN_MS) return [];
      const chats = await db.all<{ chatId: string; latest: number | null }>(
        `SELECT chat_id AS chatId, (SELECT max(created_at) FROM messages
             WHERE chat_id = chat_previews.chat_id AND created_at <= ?1) AS latest
         FROM chat_previews WHERE created_at > ?1`,
        [now + MARGIN_MS],
      );
      for (const { chatId, latest } of chats) {
        // What seems to be of the present may be of that clock, too, and is older. An own one that has left
        // since then stands behind those of the future, and has its end by the right clock.
        await db.run(
          `UPDATE messages SET created_at = max(created_at - ?1, ?2),
             sent_at = CASE WHEN sent_at > ?4 THEN sent_at - ?1 ELSE sent_at END,
             expires_at = CASE WHEN direction = 'out' AND sent_at <= ?4 THEN expires_at
               ELSE expires_at - ?1 END
           WHERE chat_id = ?3 AND created_at > ?4`,
          [aheadMs, latest ?? 0, chatId, now + MARGIN_MS],
        );
      }
      await db.run("UPDATE group_members SET known_since = ?1 WHERE known_since > ?1", [
        now + MARGIN_MS,
      ]);
      return chats.map(({ chatId }) => chatId);
    }),
  );
