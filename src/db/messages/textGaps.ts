import { inOwnTime, inRelayTime, relayNow } from "@/net/relayClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import type { NewJob } from "@/types/queue";
import { DAY_MS } from "@/utils/durations";
import { inTransaction } from "../connection/transaction";
import { withDb } from "../core";
import { writeOutboxJob } from "../outbox";
import { flag } from "../rows";
import { missedName } from "../sessions/handledEnvelopes";
import { BLOCKED_UNTIL, noteBlockEnd } from "./pastTexts";
import { MAX_REPEAT_AGE_MS, SENT_AT } from "./placeInChat";

/**
 * A text names the one that its writer has sent there before it. One that isn't here is noted together
 * with the text that names it, and is looked for until it comes, or was asked for in vain.
 */

/** A relay may lose the request, too. */
const MAX_REQUESTS = 3;
/** Of one sender. More are named only by somebody who makes them up. */
const MAX_GAPS = 50;
/** Who is asked for texts begins that much earlier: clocks differ. */
const MARGIN_MS = 5 * 60_000;

export interface NamedText {
  chatId: string;
  /** All ids under which it may be here. */
  names: readonly string[];
  /** When the text was sent that names it, in relay time: this phone's clock may be set meanwhile. */
  sentAt: number;
}

/** Those that are no longer shown are among the handled ones. */
const isHere = (senderId: string, chatId: string, names: string): string => `
  EXISTS (SELECT 1 FROM json_each(${names}) AS name
    WHERE EXISTS (SELECT 1 FROM handled_envelopes
        WHERE sender_id = ${senderId} AND envelope_id = name.value)
      OR EXISTS (SELECT 1 FROM messages
        WHERE id = name.value AND +chat_id = ${chatId} AND sender_id = ${senderId}))`;

/** Those of the sender's texts that aren't here. */
export const findMissingTexts = (
  senderId: string,
  named: readonly NamedText[],
): Promise<NamedText[]> =>
  withDb(async (db) => {
    const missing: NamedText[] = [];
    for (const text of named) {
      const values = [senderId, text.chatId, JSON.stringify(text.names)];
      if (!(await db.first(`SELECT 1 WHERE ${isHere("?1", "?2", "?3")}`, values))) {
        missing.push(text);
      }
    }
    return missing;
  });

/**
 * Before the contact is stored as one who isn't blocked. What they wrote until now stays away, and so does
 * what was missing before.
 */
export async function noteUnblocked(db: SqliteConnection, peerId: string): Promise<void> {
  const { changes } = await db.run(
    `INSERT INTO handled_envelopes (sender_id, envelope_id, handled_at)
     SELECT orvel_id, ?, ? FROM contacts WHERE orvel_id = ? AND blocked = 1
     ON CONFLICT DO UPDATE SET handled_at = excluded.handled_at`,
    [BLOCKED_UNTIL, Date.now(), peerId],
  );
  if (changes === 0) return;
  await noteBlockEnd(db, peerId);
  await db.run("DELETE FROM text_gaps WHERE sender_id = ?", [peerId]);
}

/** What this phone's user had got by then is in the backup, or was deleted before it was made. */
export async function noteRestored(db: SqliteConnection, madeAt: number): Promise<void> {
  await db.run("INSERT INTO handled_envelopes VALUES ('backup', '', ?) ON CONFLICT DO NOTHING", [
    madeAt,
  ]);
}

/** Of a time by this phone's clock, which may have been put back since: never later than it was. */
const earliest = (notedAt: number): number => Math.min(notedAt, inOwnTime(notedAt));

type Before = {
  /** When the writer's last text before the gap was sent, in relay time. */
  last: number | null;
  /** Since when the writer and this phone's user are both in the group. */
  inGroupSince: number | null;
  blockedUntil: number | null;
  /** Since when this phone gets anything, or its backup was made: what was deleted before stays away. */
  notedSince: number | null;
};

/**
 * Since when texts may be missing. Null when it is what somebody wrote while blocked: nothing has come
 * from them since.
 */
async function gapBegin(
  db: SqliteConnection,
  senderId: string,
  { chatId, sentAt }: NamedText,
): Promise<number | null> {
  const row = await db.first<Before>(
    `SELECT
       (SELECT ${SENT_AT} FROM messages
        WHERE chat_id = ?1 AND sender_id = ?2 AND ${SENT_AT} < ?3
          AND created_at > ${Date.now() - MAX_REPEAT_AGE_MS}
        ORDER BY created_at DESC LIMIT 1) AS last,
       (SELECT known_since FROM group_members
        WHERE group_id = ?1 AND orvel_id = ?2) AS inGroupSince,
       (SELECT handled_at FROM handled_envelopes
        WHERE sender_id = ?2 AND envelope_id = ?4 AND handled_at < ?5) AS blockedUntil,
       (SELECT min(since) FROM (
          SELECT * FROM (SELECT handled_at AS since FROM handled_envelopes
            WHERE envelope_id NOT LIKE '${missedName("%")}' AND envelope_id <> ?4
            ORDER BY handled_at LIMIT 1)
          UNION ALL SELECT created_at FROM identity
            WHERE NOT EXISTS (SELECT 1 FROM handled_envelopes WHERE sender_id = 'backup'))) AS notedSince`,
    // A later time is of a clock that has been put back since.
    [chatId, senderId, sentAt, BLOCKED_UNTIL, Date.now() + DAY_MS],
  );
  const last = row && row.last !== null ? inOwnTime(row.last) : null;
  const blockedUntil = row?.blockedUntil ?? 0;
  if (last !== null && last < blockedUntil) return null; // what has come since may have been cleared
  // The group may have come together with texts that had waited for this phone.
  const inGroupSince = earliest(row?.inGroupSince ?? 0);
  const namedAt = inOwnTime(sentAt);
  const notedSince = row && row.notedSince !== null ? earliest(row.notedSince) : namedAt;
  const joinedAt = inGroupSince < namedAt ? inGroupSince : (last ?? namedAt);
  const begin = Math.max(last ?? notedSince, joinedAt);
  return Math.max(begin, blockedUntil + MARGIN_MS);
}

/** Part of the transaction that stores the texts which name them. */
export async function noteMissingTexts(
  db: SqliteConnection,
  senderId: string,
  missing: readonly NamedText[],
): Promise<void> {
  if (missing.length === 0) return;
  for (const text of missing) {
    const since = await gapBegin(db, senderId, text);
    if (since === null) continue;
    await db.run(
      `INSERT INTO text_gaps (sender_id, chat_id, names, since, named_at, noted_at, requests_left)
       VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
      [
        senderId,
        text.chatId,
        JSON.stringify(text.names),
        inRelayTime(since),
        text.sentAt,
        Date.now(),
        MAX_REQUESTS,
      ],
    );
  }
  await forgetSurplus(db, senderId);
}

/** Those that stay are asked for from the first one on, so that all of them come. */
async function forgetSurplus(db: SqliteConnection, senderId: string): Promise<void> {
  const row = await db.first<{ gaps: number }>(
    "SELECT count(*) AS gaps FROM text_gaps WHERE sender_id = ?",
    [senderId],
  );
  if (!row || row.gaps <= MAX_GAPS) return;
  await db.run(
    `UPDATE text_gaps SET since = coalesce((SELECT min(since) FROM text_gaps AS open
       WHERE sender_id = ?1 AND chat_id = text_gaps.chat_id AND requests_left > 0), since)
     WHERE sender_id = ?1`,
    [senderId],
  );
  await db.run(
    `DELETE FROM text_gaps WHERE sender_id = ?1 AND id NOT IN (
       SELECT id FROM text_gaps WHERE sender_id = ?1 ORDER BY id DESC LIMIT ${MAX_GAPS})`,
    [senderId],
  );
}

/** Whose texts are still to be asked for. */
export const loadSendersOfGaps = (): Promise<string[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: string }>(
      "SELECT DISTINCT sender_id AS id FROM text_gaps WHERE requests_left > 0",
    );
    return rows.map(({ id }) => id);
  });

const IS_OPEN = `sender_id = ?1 AND requests_left > 0 AND (CASE WHEN chat_id = sender_id THEN ?2
  ELSE EXISTS (SELECT 1 FROM group_members WHERE group_id = chat_id AND orvel_id = sender_id) END)`;

interface Gaps {
  /** In relay time: this phone's clock may be set meanwhile. */
  since: number;
  /** The same by chat. */
  sinceIn: Record<string, number>;
  /** When the sender was asked last, epoch ms; 0 for never. */
  askedAt: number;
}

/**
 * What is still to be asked for; null when that is nothing. What has come meanwhile is forgotten.
 * `isContact`: what the sender has written to this phone's user alone counts as well.
 */
export const loadGaps = (senderId: string, isContact: boolean): Promise<Gaps | null> =>
  withDb(async (db) => {
    const isFilled = isHere("text_gaps.sender_id", "text_gaps.chat_id", "text_gaps.names");
    await db.run(`DELETE FROM text_gaps WHERE sender_id = ? AND ${isFilled}`, [senderId]);
    const chats = await db.all<{ id: string; since: number; asked_at: number | null }>(
      `SELECT chat_id AS id, min(since) AS since, max(asked_at) AS asked_at
       FROM text_gaps WHERE ${IS_OPEN} GROUP BY chat_id`,
      [senderId, flag(isContact)],
    );
    if (chats.length === 0) return null;
    return {
      since: Math.min(...chats.map(({ since }) => since)),
      sinceIn: Object.fromEntries(chats.map(({ id, since }) => [id, since])),
      askedAt: Math.max(
        ...chats.map(({ asked_at }) => (asked_at === null ? 0 : inOwnTime(asked_at))),
      ),
    };
  });

/** Those that `loadGaps` gave are asked for, with the request that leaves for it. */
export const askForGaps = (senderId: string, isContact: boolean, request: NewJob): Promise<void> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await db.run(
        `UPDATE text_gaps SET requests_left = requests_left - 1, asked_at = ?3 WHERE ${IS_OPEN}`,
        [senderId, flag(isContact), relayNow()],
      );
      await writeOutboxJob(db, request);
    }),
  );

/** The sender may have lost what went there since then, by this phone's clock: requests as well. */
export const renewRequests = (senderId: string, since: number): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      `UPDATE text_gaps SET requests_left = min(requests_left + 1, ${MAX_REQUESTS})
       WHERE sender_id = ? AND asked_at > ?`,
      [senderId, inRelayTime(since) - MARGIN_MS],
    );
  });
