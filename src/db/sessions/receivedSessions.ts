import type { X3dhInit } from "@/crypto/ratchet";
import type { SqliteConnection } from "@/platform/sqlite/types";
import type { NewJob } from "@/types/queue";
import { DAY_MS } from "@/utils/durations";
import { inTransaction } from "../connection/transaction";
import { getActiveDbSlot, withDb } from "../core";
import { decryptSecretOrNull, encryptBody } from "../fieldEnvelope";
import { writeOutboxJob } from "../outbox";
import { findHandledEnvelopes, isEnvelopeHandled, noteHandledEnvelopes } from "./handledEnvelopes";
import { latestReadAt } from "./unheard";

/**
 * What receiving knows of a peer beside its current session: the sessions before it, in which
 * messages may still be on their way, and the openings that were answered and never open a session
 * again. None is kept for longer than it can be of use: with its keys old mail could be read.
 */

const MAX_FORMER_SESSIONS = 8;
/** Longer than any relay keeps an envelope. */
const KEPT_MS = 32 * DAY_MS;
/** What came a month ago may be repeated now, and wait for another month. */
const ENVELOPES_KEPT_MS = 2 * KEPT_MS;

/** Forgets what is only there for mail that no relay has any more. */
export const forgetOldMail = (): Promise<void> =>
  withDb(async (db) => {
    const now = Date.now();
    await db.run("DELETE FROM handled_envelopes WHERE handled_at < ?", [now - ENVELOPES_KEPT_MS]);
    await db.run("DELETE FROM former_sessions WHERE used_at < ?", [now - KEPT_MS]);
  });

interface CurrentSession {
  text: string;
  /** When the relay got the peer's latest message that was read in it. */
  readAt: number | null;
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
}

/** All that handling an envelope changes, apart from its content. */
export interface Receipt {
  senderId: string;
  envelopeId: string;
  session?: ReadSession;
  usedOpening?: X3dhInit;
  /** A message to the peer, which no end of the process can keep back. */
  answer?: NewJob;
}

async function readCurrent(db: SqliteConnection, peerId: string): Promise<CurrentSession | null> {
  const row = await db.first<{ state_json: string; read_at: number | null }>(
    "SELECT state_json, read_at FROM ratchet_sessions WHERE orvel_id = ?",
    [peerId],
  );
  const text = row && (await decryptSecretOrNull(row.state_json));
  if (!text) return null;
  const { read_at: readAt } = row;
  return { text, readAt: readAt !== null && readAt > latestReadAt() ? 0 : readAt };
}

/** Of several messages that were read one after another in one session: as it is after the last. */
export interface JointReceipt {
  senderId: string;
  envelopeIds: readonly string[];
  session: ReadSession;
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
 * When the relay got the peer's latest message that was read in a session that we wrote in before
 * the current one; 0 when none was, and null when there is no such session.
 */
export const lastReadInFormerSessions = (peerId: string): Promise<number | null> =>
  withDb(async (db) => {
    const row = await db.first<{ read_at: number | null }>(
      `SELECT max(CASE WHEN read_at > ?2 THEN 0 ELSE read_at END) AS read_at
       FROM former_sessions WHERE orvel_id = ?1`,
      [peerId, latestReadAt()],
    );
    return row?.read_at ?? null;
  });

export const isOpeningUsed = (peerId: string, { aliceEKB64 }: X3dhInit): Promise<boolean> =>
  withDb(async (db) => {
    const row = await db.first(
      "SELECT 1 FROM answered_openings WHERE orvel_id = ? AND opening = ?",
      [peerId, aliceEKB64],
    );
    return row !== null;
  });

/** For signed prekeys that are deleted: nobody can open a session with them any more. */
export const forgetOpeningsBelow = (spkId: number): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM answered_openings WHERE spk_id < ?", [spkId]);
  });

/** The current session becomes a former one. */
async function setAside(db: SqliteConnection, peerId: string): Promise<void> {
  await db.run(
    `INSERT INTO former_sessions (orvel_id, state_json, used_at, read_at)
     SELECT orvel_id, state_json, ?, COALESCE(read_at, 0) FROM ratchet_sessions WHERE orvel_id = ?`,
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
  { from, becomesCurrent, readAt }: ReadSession,
  sealed: string,
): Promise<void> {
  if (from === "current") {
    await db.run(
      `UPDATE ratchet_sessions SET state_json = ?1,
         read_at = CASE WHEN read_at BETWEEN ?2 AND ?3 THEN read_at ELSE ?2 END
       WHERE orvel_id = ?4`,
      [sealed, readAt, latestReadAt(), peerId],
    );
    return;
  }
  if (becomesCurrent) {
    if (from !== null) await db.run("DELETE FROM former_sessions WHERE id = ?", [from]);
    await setAside(db, peerId);
    await db.run("INSERT INTO ratchet_sessions (orvel_id, state_json, read_at) VALUES (?, ?, ?)", [
      peerId,
      sealed,
      readAt,
    ]);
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

/** Part of a transaction. */
export async function writeReceipt(
  db: SqliteConnection,
  { senderId, envelopeId, session, usedOpening, answer }: Receipt,
): Promise<void> {
  if (session) await saveRead(db, senderId, session, await encryptBody(session.text));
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
  await noteHandledEnvelopes(db, senderId, [envelopeId]);
}

/** Part of a transaction. */
export async function writeJointReceipt(
  db: SqliteConnection,
  { senderId, envelopeIds, session }: JointReceipt,
): Promise<void> {
  await saveRead(db, senderId, session, await encryptBody(session.text));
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
