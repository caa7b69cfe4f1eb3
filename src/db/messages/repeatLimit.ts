import { DAY_MS } from "@/utils/durations";
import { withDb } from "../core";

/**
 * Far more often than relays and phones lose one text. Whoever asks for everything again and again would
 * cost us without end. It is stored, for the app may begin anew with each push.
 */
const MAX_REPEATS_A_DAY = 10;

const isOfToday = (): string => `abs(${Date.now()} - since) < ${DAY_MS}`;

/** Whether that has gone to the peer often enough for today. Both are SQL. */
export const isRepeatedOften = (peerId: string, item: string): string => `EXISTS (
  SELECT 1 FROM repeats WHERE peer_id = ${peerId} AND item = ${item}
    AND count >= ${MAX_REPEATS_A_DAY} AND ${isOfToday()})`;

/** Counts what is sent to a peer once more. */
export const countRepeats = (peerId: string, items: readonly string[]): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      `INSERT INTO repeats (peer_id, item, count, since)
     SELECT ?, value, 1, ? FROM json_each(?) WHERE true
     ON CONFLICT DO UPDATE SET count = CASE WHEN ${isOfToday()} THEN count + 1 ELSE 1 END,
       since = CASE WHEN ${isOfToday()} THEN since ELSE excluded.since END`,
      [peerId, Date.now(), JSON.stringify(items)],
    );
  });

export const isOftenRepeated = (peerId: string, item: string): Promise<boolean> =>
  withDb(async (db) => {
    const often = `SELECT 1 WHERE ${isRepeatedOften("?", "?")}`;
    return (await db.first(often, [peerId, item])) !== null;
  });

/** Counts it, too. */
export async function mayRepeat(peerId: string, item: string): Promise<boolean> {
  if (await isOftenRepeated(peerId, item)) return false;
  await countRepeats(peerId, [item]);
  return true;
}
