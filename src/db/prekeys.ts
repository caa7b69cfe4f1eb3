/*
 * Keeps prekey secrets, and a few numbers about them, in one table whose rows are told apart by
 * slot, kind and key id. Writes go through `save`, which encrypts, and reads of one row through
 * `load`, which decrypts; most exports merely fix the kind. The slot is the one active at the time
 * of the call, so a caller can't name another profile's.
 */
import { getActiveDbSlot, withDb } from "./core";
import { decryptSecretOrNull, encryptBody } from "./fieldEnvelope";
import { replaceRow } from "./rows";

/** The secrets of the active profile's prekeys. What can't be opened counts as missing. */

type SecretKind = "spk" | "opk" | "pqspk";
/** One number each, in the row of key id 0. */
type NumberKind = "spkmeta" | "spkcreated" | "pqspkmeta";
type SecretRow = { key_id: number; secret_b64: string };

/**
 * The slot is read before the encryption is awaited, so the row belongs to the profile that was
 * active when `save` began its work.
 */
const save = (kind: SecretKind | NumberKind, keyId: number, secret: string): Promise<void> =>
  withDb(async (db) =>
    replaceRow(db, "prekey_secrets", {
      slot: getActiveDbSlot(),
      kind,
      key_id: keyId,
      secret_b64: await encryptBody(secret),
    }),
  );

const load = (kind: SecretKind | NumberKind, keyId: number): Promise<string | null> =>
  withDb(async (db) => {
    const row = await db.first<SecretRow>(
      "SELECT key_id, secret_b64 FROM prekey_secrets WHERE slot = ? AND kind = ? AND key_id = ?",
      [getActiveDbSlot(), kind, keyId],
    );
    // A missing row gives null without any decryption, so callers can't tell it from one that
    // didn't open.
    return row && decryptSecretOrNull(row.secret_b64);
  });

/**
 * Takes no `NumberKind`: the numbers go only with `clearPrekeySecrets`.
 */
const remove = (kind: SecretKind, keyId: number): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM prekey_secrets WHERE slot = ? AND kind = ? AND key_id = ?", [
      getActiveDbSlot(),
      kind,
      keyId,
    ]);
  });

async function loadNumber(kind: NumberKind): Promise<number | null> {
  // A missing number becomes "", which parses to NaN and so to null. A stored "0" stays 0, because
  // the check is for NaN and not for a falsy value.
  const value = Number.parseInt((await load(kind, 0)) ?? "", 10);
  return Number.isNaN(value) ? null : value;
}

export const saveSpkSecret = (keyId: number, secret: string) => save("spk", keyId, secret);
export const loadSpkSecret = (keyId: number) => load("spk", keyId);

export const saveOpkSecret = (keyId: number, secret: string) => save("opk", keyId, secret);
export const loadOpkSecret = (keyId: number) => load("opk", keyId);
export const deleteOpkSecret = (keyId: number) => remove("opk", keyId);

export const savePqSpkSecret = (keyId: number, secret: string) => save("pqspk", keyId, secret);
export const loadPqSpkSecret = (keyId: number) => load("pqspk", keyId);
export const deletePqSpkSecret = (keyId: number) => remove("pqspk", keyId);

export const setSpkKeyId = (keyId: number) => save("spkmeta", 0, String(keyId));
export const getSpkKeyId = () => loadNumber("spkmeta");
export const setSpkCreatedAt = (createdAt: number) => save("spkcreated", 0, String(createdAt));
export const getSpkCreatedAt = () => loadNumber("spkcreated");
export const setPqSpkKeyId = (keyId: number) => save("pqspkmeta", 0, String(keyId));
export const getPqSpkKeyId = () => loadNumber("pqspkmeta");

/** The newest signed prekey; never an older one in its place. */
export const loadLatestSpkSecret = (): Promise<{ keyId: number; b64: string } | null> =>
  withDb(async (db) => {
    // The row is chosen by its number before anything is decrypted: of 2, 7 and 5 it is 7, whether
    // or not that one opens.
    const row = await db.first<SecretRow>(
      "SELECT key_id, secret_b64 FROM prekey_secrets WHERE slot = ? AND kind = 'spk' ORDER BY key_id DESC LIMIT 1",
      [getActiveDbSlot()],
    );
    const secret = row && (await decryptSecretOrNull(row.secret_b64));
    // An empty secret counts as missing here, whereas `loadAllOpkSecrets` leaves out only null.
    return row && secret ? { keyId: row.key_id, b64: secret } : null;
  });

/** By ascending key id. */
export const loadAllOpkSecrets = (): Promise<Map<number, string>> =>
  withDb(async (db) => {
    const rows = await db.all<SecretRow>(
      "SELECT key_id, secret_b64 FROM prekey_secrets WHERE slot = ? AND kind = 'opk' ORDER BY key_id",
      [getActiveDbSlot()],
    );
    // A Map iterates in the order of insertion, so the order of the query is what callers see.
    const secrets = new Map<number, string>();
    for (const row of rows) {
      const secret = await decryptSecretOrNull(row.secret_b64);
      if (secret !== null) secrets.set(row.key_id, secret);
    }
    return secrets;
  });

export const clearPrekeySecrets = (): Promise<void> =>
  withDb(async (db) => {
    // Covers every kind, the numbers too, but leaves the rows of other slots alone.
    await db.run("DELETE FROM prekey_secrets WHERE slot = ?", [getActiveDbSlot()]);
  });
