import type { X3dhInit } from "@/crypto/ratchet";
import { relayNow } from "@/net/relayClock";
import type { SqliteConnection } from "@/platform/sqlite/types";
import type { NewJob } from "@/types/queue";
import { DAY_MS } from "@/utils/durations";
import { inTransaction } from "../connection/transaction";
import { getActiveDbSlot, withDb } from "../core";
import { decryptBody, decryptSecretOrNull, encryptBody } from "../fieldEnvelope";
import { MAX_REPEAT_AGE_MS } from "../messages/placeInChat";
import { type NamedText, noteMissingTexts } from "../messages/textGaps";
import { writeOutboxJob } from "../outbox";
import {
  findHandledEnvelopes,
  isEnvelopeHandled,
  noteHandledEnvelopes,
  noteMissed,
} from "./handledEnvelopes";
import { latestReadAt } from "./unheard";

/**
 * What receiving knows of a peer beside its current session: the sessions before it, in which
 * messages may still be on their way, and the openings that were answered and never open a session
 * again. None is kept for longer than it can be of use: with its keys old mail could be read.
 */

const MAX_FORMER_SESSIONS = 8;
/** Longer than any relay keeps an envelope. */
export const KEPT_MS = 32 * DAY_MS;
/** What came two months ago may be repeated now, and wait for another month. */
const ENVELOPES_KEPT_MS = MAX_REPEAT_AGE_MS + KEPT_MS;

/** Forgets what is only there for mail that no relay has any more. */
export const forgetOldMail = (): Promise<void> =>
  withDb(async (db) => {
    const now = Date.now();
    const relayTime = Math.min(relayNow(), now); // a relay may lie about it
    const keptSince = relayTime - ENVELOPES_KEPT_MS;
    await db.run("DELETE FROM handled_envelopes WHERE handled_at < ?", [keptSince]);
    await db.run("DELETE FROM text_gaps WHERE noted_at < ?", [keptSince]);
    await db.run("DELETE FROM past_texts WHERE sent_at < ?", [keptSince]);
    await db.run("DELETE FROM taken_back WHERE deleted_at < ?", [relayTime - MAX_REPEAT_AGE_MS]);
    await db.run("DELETE FROM repeats WHERE abs(? - since) >= ?", [now, DAY_MS]);
    await db.run("DELETE FROM former_sessions WHERE used_at < ?", [now - KEPT_MS]);
  });

interface CurrentSession {
  text: string;
  /** When the relay got the peer's latest message that was read in it. */
  readAt: number | null;
  /** What we wrote until then the peer has surely read. */
  heardAt: number;
}

interface PeerState {
  isHandled: boolean;
  current: CurrentSession | null;
}

interface FormerSession {
  id: number;
  text: string;
}

export interface ReadSession {
  text: string;
  /** Where it was stored until now; null for a new one. */
  from: FormerSession["id"] | "current" | null;
  /** The session before it is kept as a former one. */
  becomesCurrent: boolean;
  readAt: number;
  /** See `CurrentSession`. */
  heardAt?: number;
}

/** All that handling an envelope changes, apart from its content. */
export interface Receipt {
  senderId: string;
  /** None for one that can't be read: it has to be handled again if it comes again. */
  envelopeId?: string;
  missed?: { id: string; sentAt: number };
  /** That of its message, which stays the same when a relay gives the envelope another id. */
  nonce?: string;
  session?: ReadSession;
  /** The current session is of no use any more. What the peer wrote in it can still be read. */
  endsSession?: boolean;
  usedOpening?: X3dhInit;
  /** A message to the peer, which no end of the process can keep back. */
  answer?: NewJob;
  /** Named by its text, and to be looked for. */
  missingTexts?: readonly NamedText[];
}

async function readCurrent(db: SqliteConnection, peerId: string): Promise<CurrentSession | null> {
  const latest = latestReadAt();
  const row = await db.first<{ state_json: string; read_at: number | null; heard_at: number }>(
    `SELECT state_json, CASE WHEN read_at > ?2 THEN 0 ELSE read_at END AS read_at,
       CASE WHEN heard_at > ?2 THEN 0 ELSE coalesce(heard_at, read_at, 0) END AS heard_at
     FROM ratchet_sessions WHERE orvel_id = ?1`,
    [peerId, latest],
  );
  const text = row && (await decryptSecretOrNull(row.state_json));
  return text ? { text, readAt: row.read_at, heardAt: row.heard_at } : null;
}

/** Of several messages that were read one after another in one session: as it is after the last. */
export interface JointReceipt {
  senderId: string;
  envelopeIds: readonly string[];
  session: ReadSession;
  missingTexts?: readonly NamedText[];
}

/** `names`: see `isEnvelopeHandled`. */
export const loadPeerState = (
  peerId: string,
  names: readonly [string, string],
): Promise<PeerState> =>
  withDb(async (db) => {
    if (await isEnvelopeHandled(db, peerId, names)) return { isHandled: true, current: null };
    return { isHandled: false, current: await readCurrent(db, peerId) };
  });

/** For several envelopes at once. `handled`: those of the names that were noted. */
export const loadPeerStateForAll = (
  peerId: string,
  names: readonly string[],
): Promise<{ handled: Set<string>; current: CurrentSession | null }> =>
  withDb(async (db) => ({
    handled: await findHandledEnvelopes(db, peerId, names),
    current: await readCurrent(db, peerId),
  }));

/** The last used first. */
export const loadFormerSessions = (peerId: string): Promise<FormerSession[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ id: number; state_json: string }>(
      "SELECT id, state_json FROM former_sessions WHERE orvel_id = ? ORDER BY used_at DESC, id DESC",
      [peerId],
    );
    const sessions: FormerSession[] = [];
    for (const { id, state_json } of rows) {
      const text = await decryptSecretOrNull(state_json);
      if (text) sessions.push({ id, text });
    }
    return sessions;
  });

/**
 * What we wrote until then the peer has surely read, in a session before the current one; 0 when that
 * isn't known, and null when there is no such session.
 */
export const heardInFormerSessions = (peerId: string): Promise<number | null> =>
  withDb(async (db) => {
    const row = await db.first<{ heard_at: number | null }>(
      `SELECT max(CASE WHEN heard_at > ?2 THEN 0 ELSE coalesce(heard_at, read_at) END) AS heard_at
       FROM former_sessions WHERE orvel_id = ?1`,
      [peerId, latestReadAt()],
    );
    return row?.heard_at ?? null;
  });

export const isOpeningUsed = (peerId: string, { aliceEKB64 }: X3dhInit): Promise<boolean> =>
  withDb(async (db) => {
    const row = await db.first(
      "SELECT 1 FROM answered_openings WHERE orvel_id = ? AND opening = ?",
      [peerId, aliceEKB64],
    );
    return row !== null;
  });

/**
 * For signed prekeys that are deleted: nobody can open a session with them any more. But the user's own devices
 * hand them to each other, and a relay could do so again, to bring back old copies of what was deleted here.
 */
export const forgetOpeningsBelow = (spkId: number, ownOrvelId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM answered_openings WHERE spk_id < ? AND orvel_id <> ?", [
      spkId,
      ownOrvelId,
    ]);
  });

/** The current session becomes a former one. Older versions noted only when it was read last. */
async function setAside(db: SqliteConnection, peerId: string): Promise<void> {
  await db.run(
    `INSERT INTO former_sessions (orvel_id, state_json, used_at, read_at, heard_at)
     SELECT orvel_id, state_json, ?, read_at, coalesce(heard_at, read_at, 0)
     FROM ratchet_sessions WHERE orvel_id = ?`,
    [Date.now(), peerId],
  );
  await db.run("DELETE FROM ratchet_sessions WHERE orvel_id = ?", [peerId]);
}

async function forgetOldest(db: SqliteConnection, peerId: string): Promise<void> {
  await db.run(
    `DELETE FROM former_sessions WHERE orvel_id = ?1 AND id NOT IN (
       SELECT id FROM former_sessions WHERE orvel_id = ?1 ORDER BY used_at DESC, id DESC LIMIT ?2)`,
    [peerId, MAX_FORMER_SESSIONS],
  );
}

async function saveRead(
  db: SqliteConnection,
  peerId: string,
  { from, becomesCurrent, readAt, heardAt = 0 }: ReadSession,
  sealed: string,
): Promise<void> {
  if (from === "current") {
    await db.run(
      `UPDATE ratchet_sessions SET state_json = ?1,
         read_at = CASE WHEN read_at BETWEEN ?2 AND ?3 THEN read_at ELSE ?2 END, heard_at = ?5
       WHERE orvel_id = ?4`,
      [sealed, readAt, latestReadAt(), peerId, heardAt],
    );
    return;
  }
  if (becomesCurrent) {
    if (from !== null) await db.run("DELETE FROM former_sessions WHERE id = ?", [from]);
    await setAside(db, peerId);
    await db.run(
      `INSERT INTO ratchet_sessions (orvel_id, state_json, read_at, heard_at) VALUES (?, ?, ?, ?)`,
      [peerId, sealed, readAt, heardAt],
    );
  } else if (from !== null) {
    await db.run("UPDATE former_sessions SET state_json = ?, used_at = ? WHERE id = ?", [
      sealed,
      Date.now(),
      from,
    ]);
  } else {
    await db.run("INSERT INTO former_sessions (orvel_id, state_json, used_at) VALUES (?, ?, ?)", [
      peerId,
      sealed,
      Date.now(),
    ]);
  }
  await forgetOldest(db, peerId);
}

/** The payload of an answer of that id, stored with a receipt. Null when none has yet to leave. */
export const loadWaitingAnswer = (jobId: string): Promise<string | null> =>
  withDb(async (db) => {
    const row = await db.first<{ payload: string }>("SELECT payload FROM outbox WHERE job_id = ?", [
      jobId,
    ]);
    return row && decryptBody(row.payload);
  });

/** Part of a transaction. */
export async function writeReceipt(
  db: SqliteConnection,
  { senderId, envelopeId, nonce, missed, missingTexts = [], ...receipt }: Receipt,
): Promise<void> {
  const { session, endsSession, usedOpening, answer } = receipt;
  if (session) await saveRead(db, senderId, session, await encryptBody(session.text));
  if (endsSession) {
    await setAside(db, senderId);
    await forgetOldest(db, senderId);
  }
  if (usedOpening) {
    await db.run(
      `INSERT INTO answered_openings (orvel_id, opening, spk_id) VALUES (?, ?, ?)
       ON CONFLICT DO NOTHING`,
      [senderId, usedOpening.aliceEKB64, usedOpening.spkId],
    );
    await db.run("DELETE FROM prekey_secrets WHERE slot = ? AND kind = 'opk' AND key_id = ?", [
      getActiveDbSlot(),
      usedOpening.opkId,
    ]);
  }
  if (answer) await writeOutboxJob(db, answer);
  if (missed) await noteMissed(db, senderId, missed);
  await noteMissingTexts(db, senderId, missingTexts);
  const names = [envelopeId, nonce].filter((name) => name !== undefined);
  await noteHandledEnvelopes(db, senderId, names);
}

/** Part of a transaction. */
export async function writeJointReceipt(
  db: SqliteConnection,
  { senderId, envelopeIds, session, missingTexts = [] }: JointReceipt,
): Promise<void> {
  await saveRead(db, senderId, session, await encryptBody(session.text));
  await noteMissingTexts(db, senderId, missingTexts);
  await noteHandledEnvelopes(db, senderId, envelopeIds);
}

/** All of it or nothing. After this the envelope is known, and may be acknowledged. */
export const saveReceipt = (receipt: Receipt): Promise<void> =>
  withDb((db) => inTransaction(db, () => writeReceipt(db, receipt)));

/** For a session that no longer works: what the peer wrote in it before can still be read. */
export const setSessionAside = (peerId: string): Promise<void> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await setAside(db, peerId);
      await forgetOldest(db, peerId);
    }),
  );

export const deleteAllSessions = (peerId: string): Promise<void> =>
  withDb((db) =>
    inTransaction(db, async () => {
      await db.run("DELETE FROM ratchet_sessions WHERE orvel_id = ?", [peerId]);
      await db.run("DELETE FROM former_sessions WHERE orvel_id = ?", [peerId]);
      await db.run("DELETE FROM unheard_peers WHERE orvel_id = ?", [peerId]);
    }),
  );
