import type { StoredIdentity } from "@/crypto/identity";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { ss } from "@/utils/secureStore";
import { secretKeySlot, signSecretKeySlot } from "@/utils/slots";
import { inTransaction } from "./connection/transaction";
import { getActiveDbSlot, withDb, withSlotDb } from "./core";
import { replaceRow } from "./rows";

/** A profile's identity: its public half is a row, its two sealed secrets are items. */

type IdentityRow = {
  orvel_id: string;
  public_key_b64: string;
  signing_public_key_b64: string;
  created_at: number;
};

export type SealedSecrets = Pick<StoredIdentity, "secretKeyStored" | "signingSecretKeyStored">;

const inSlot = <T>(slot: string, work: (db: SqliteConnection) => Promise<T>): Promise<T> =>
  slot === getActiveDbSlot() ? withDb(work) : withSlotDb(slot, work);

/**
 * An identity that takes another one's place can't go on in its sessions, or with its prekeys and mail,
 * and has left no group. True when there was another one.
 */
async function forgetOtherIdentity(
  db: SqliteConnection,
  slot: string,
  orvelId: string,
): Promise<boolean> {
  const other = await db.first<Pick<IdentityRow, "orvel_id">>(
    "SELECT orvel_id FROM identity WHERE slot = ? AND orvel_id <> ?",
    [slot, orvelId],
  );
  if (!other) return false;
  await db.execute(`
    DELETE FROM ratchet_sessions;
    DELETE FROM former_sessions;
    DELETE FROM answered_openings;
    DELETE FROM unheard_peers;
    DELETE FROM text_gaps;
    DELETE FROM past_texts;
    DELETE FROM taken_back;
    DELETE FROM repeats;
    DELETE FROM prekey_secrets;
    DELETE FROM outbox;
    DELETE FROM wake_ups;
    DELETE FROM scheduled_messages;
    DELETE FROM departures;
    UPDATE messages SET delivery_status = 'failed'
      WHERE delivery_status = 'pending' AND direction = 'out';
  `);
  // Or friends of both would get the other one's texts once more, under this name.
  await db.run("UPDATE messages SET sender_id = ? WHERE direction = 'out' AND sender_id IS NULL", [
    other.orvel_id,
  ]);
  // In the groups of the other one nobody would read it.
  await db.run(
    `UPDATE groups SET removed =
       CASE WHEN ? IN (SELECT value FROM json_each(members)) THEN NULL ELSE 1 END
     WHERE json_valid(members)`,
    [orvelId],
  );
  await db.run("UPDATE groups SET pending = NULL WHERE removed = 1");
  return true;
}

/** Without its secrets. True when it takes another one's place. */
export async function writeIdentityRow(
  db: SqliteConnection,
  slot: string,
  identity: StoredIdentity,
): Promise<boolean> {
  const hasReplaced = await forgetOtherIdentity(db, slot, identity.orvelId);
  await replaceRow(db, "identity", {
    slot,
    orvel_id: identity.orvelId,
    public_key_b64: identity.publicKeyB64,
    signing_public_key_b64: identity.signingPublicKeyB64 ?? "",
    created_at: identity.createdAt,
  });
  return hasReplaced;
}

async function deleteSecrets(slot: string): Promise<void> {
  await ss.delete(secretKeySlot(slot));
  await ss.delete(signSecretKeySlot(slot));
}

const saveRow = (slot: string, identity: StoredIdentity): Promise<void> =>
  inSlot(slot, (db) =>
    inTransaction(db, async () => {
      // Cut off here, the profile has no identity, and not half of each.
      if (await writeIdentityRow(db, slot, identity)) await deleteSecrets(slot);
    }),
  );

export async function saveIdentity(
  identity: StoredIdentity,
  slot: string = getActiveDbSlot(),
): Promise<void> {
  await saveRow(slot, identity);
  await saveSecrets(slot, identity);
}

/**
 * For one that is stored, and whose secrets were sealed anew. Until these have taken their place, those of
 * before are all that there is of it.
 */
export async function saveResealed(identity: StoredIdentity, slot: string): Promise<void> {
  await saveRow(slot, identity);
  await writeSecrets(slot, identity);
}

async function writeSecrets(slot: string, identity: SealedSecrets): Promise<void> {
  await ss.set(secretKeySlot(slot), identity.secretKeyStored);
  await ss.set(signSecretKeySlot(slot), identity.signingSecretKeyStored ?? "");
}

export async function saveSecrets(slot: string, identity: SealedSecrets): Promise<void> {
  try {
    await writeSecrets(slot, identity);
  } catch {
    await deleteSecrets(slot).catch(() => {});
    await writeSecrets(slot, identity);
  }
}

export async function loadIdentity(
  slot: string = getActiveDbSlot(),
): Promise<StoredIdentity | null> {
  const secretKeyStored = await ss.get(secretKeySlot(slot));
  const signingSecretKeyStored = await ss.get(signSecretKeySlot(slot));
  if (!secretKeyStored || !signingSecretKeyStored) return null;
  const row = await inSlot(slot, (db) =>
    db.first<IdentityRow>(
      `SELECT orvel_id, public_key_b64, signing_public_key_b64, created_at
       FROM identity WHERE slot = ?`,
      [slot],
    ),
  );
  if (!row) return null;
  return {
    orvelId: row.orvel_id,
    publicKeyB64: row.public_key_b64,
    secretKeyStored,
    signingPublicKeyB64: row.signing_public_key_b64,
    signingSecretKeyStored,
    createdAt: row.created_at,
  };
}
