import type { SqliteConnection } from "@/platform/sqlite/types";
import { withDb } from "./core";
import { replaceRow } from "./rows";

/** Peers whose closed phones don't know yet that a text waits for them at the relay. */

/** To be called with the end of each text that a relay has taken. */
export async function noteWakeUp(
  db: SqliteConnection,
  peerId: string,
  isNeeded: boolean,
): Promise<void> {
  if (isNeeded) await replaceRow(db, "wake_ups", { orvel_id: peerId, sent_at: Date.now() });
  else await db.run("DELETE FROM wake_ups WHERE orvel_id = ?", [peerId]);
}

export const saveWakeUp = (peerId: string, isNeeded: boolean): Promise<void> =>
  withDb((db) => noteWakeUp(db, peerId, isNeeded));

/** Gives when the latest text for each of them left, epoch ms. `only`: for one peer. */
export const loadWakeUps = (only?: string): Promise<Map<string, number>> =>
  withDb(async (db) => {
    const [which, values] = only === undefined ? ["", []] : ["WHERE orvel_id = ?", [only]];
    const rows = await db.all<{ orvel_id: string; sent_at: number }>(
      `SELECT * FROM wake_ups ${which}`,
      values,
    );
    return new Map(rows.map(({ orvel_id, sent_at }) => [orvel_id, sent_at]));
  });

/** It stays for a text that has left since. */
export const endWakeUp = (peerId: string, sentAt: number): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM wake_ups WHERE orvel_id = ? AND sent_at = ?", [peerId, sentAt]);
  });
