import { getActiveDbSlot, withDb } from "../core";
import { decryptSecretOrNull, encryptBody } from "../fieldEnvelope";
import { replaceRow } from "../rows";

/** What the sets of prekeys need beside single secrets (`prekeys.ts`), in the active profile. */

type PrekeyKind = "spk" | "opk" | "pqspk" | "spkoffered";
const ACCEPTED = "spkaccepted";
const OFFERED = "spkoffered";

/** Newest first. */
export const prekeyIds = (kind: PrekeyKind): Promise<number[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ key_id: number }>(
      "SELECT key_id FROM prekey_secrets WHERE slot = ? AND kind = ? ORDER BY key_id DESC",
      [getActiveDbSlot(), kind],
    );
    return rows.map((row) => row.key_id);
  });

/** All of them or none. */
export const saveOpkSecrets = (secrets: ReadonlyMap<number, string>): Promise<void> =>
  withDb(async (db) => {
    if (secrets.size === 0) return;
    const slot = getActiveDbSlot();
    const values: (string | number)[] = [];
    for (const [keyId, secret] of secrets) values.push(slot, keyId, await encryptBody(secret));
    const places = Array.from(secrets, () => "(?, 'opk', ?, ?)").join(", ");
    await db.run(
      `INSERT OR REPLACE INTO prekey_secrets (slot, kind, key_id, secret_b64) VALUES ${places}`,
      values,
    );
  });

export const deletePrekeysBelow = (kind: PrekeyKind, keyId: number): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM prekey_secrets WHERE slot = ? AND kind = ? AND key_id < ?", [
      getActiveDbSlot(),
      kind,
      keyId,
    ]);
  });

/** The signed prekey of the newest set that a relay has accepted. */
export const getAcceptedSpkKeyId = (): Promise<number | null> =>
  withDb(async (db) => {
    const row = await db.first<{ secret_b64: string }>(
      "SELECT secret_b64 FROM prekey_secrets WHERE slot = ? AND kind = ? AND key_id = 0",
      [getActiveDbSlot(), ACCEPTED],
    );
    const keyId = Number.parseInt((row && (await decryptSecretOrNull(row.secret_b64))) ?? "", 10);
    return Number.isNaN(keyId) ? null : keyId;
  });

export const setAcceptedSpkKeyId = (keyId: number): Promise<void> =>
  withDb(async (db) =>
    replaceRow(db, "prekey_secrets", {
      slot: getActiveDbSlot(),
      kind: ACCEPTED,
      key_id: 0,
      secret_b64: await encryptBody(String(keyId)),
    }),
  );

/**
 * Sets that were sent to a relay which hasn't answered, with the time (epoch ms): it may hand them
 * out.
 */
export const loadUnansweredSets = (): Promise<Map<number, number>> =>
  withDb(async (db) => {
    const rows = await db.all<{ key_id: number; secret_b64: string }>(
      "SELECT key_id, secret_b64 FROM prekey_secrets WHERE slot = ? AND kind = ?",
      [getActiveDbSlot(), OFFERED],
    );
    const sets = new Map<number, number>();
    for (const row of rows) {
      sets.set(row.key_id, Number((await decryptSecretOrNull(row.secret_b64)) ?? 0));
    }
    return sets;
  });

/** To be called before the set leaves: the process may end before the answer. */
export const noteSetSent = (setId: number): Promise<void> =>
  withDb(async (db) =>
    replaceRow(db, "prekey_secrets", {
      slot: getActiveDbSlot(),
      kind: OFFERED,
      key_id: setId,
      secret_b64: await encryptBody(String(Date.now())),
    }),
  );

export const noteSetRefused = (setId: number): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM prekey_secrets WHERE slot = ? AND kind = ? AND key_id = ?", [
      getActiveDbSlot(),
      OFFERED,
      setId,
    ]);
  });
