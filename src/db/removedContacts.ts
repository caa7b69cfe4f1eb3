import type { SqliteConnection } from "@/platform/sqlite/types";
import type { Contact } from "@/types/contact";
import { withDb } from "./core";

/**
 * Who was removed may write again. What it takes to read that, and to answer, is kept in a table of
 * its own, where no list, search or picker finds it: the keys and the relay, and nothing else.
 * The sessions and the mailbox stay where they are.
 */

type RemovedRow = {
  orvel_id: string;
  public_key_b64: string;
  signing_public_key_b64: string;
  relay_onion: string | null;
};

const COLUMNS = "orvel_id, public_key_b64, signing_public_key_b64, relay_onion";

/** Part of the transaction that deletes the contact. */
export const keepKeysOfRemoved = (db: SqliteConnection, orvelId: string): Promise<unknown> =>
  db.run(
    `INSERT OR REPLACE INTO removed_contacts (${COLUMNS})
     SELECT ${COLUMNS} FROM contacts WHERE orvel_id = ?`,
    [orvelId],
  );

/** For someone who is a contact again. */
export const forgetRemoved = (db: SqliteConnection, orvelId: string): Promise<unknown> =>
  db.run("DELETE FROM removed_contacts WHERE orvel_id = ?", [orvelId]);

/** As the request that it is when they write again. */
export const getRemovedContact = (orvelId: string): Promise<Contact | null> =>
  withDb(async (db) => {
    const row = await db.first<RemovedRow>(
      `SELECT ${COLUMNS} FROM removed_contacts WHERE orvel_id = ?`,
      [orvelId],
    );
    return (
      row && {
        orvelId: row.orvel_id,
        publicKeyB64: row.public_key_b64,
        signingPublicKeyB64: row.signing_public_key_b64 || undefined,
        name: row.orvel_id,
        verified: false,
        addedAt: Date.now(),
        profile: "personal",
        pending: true,
        relayOnion: row.relay_onion,
      }
    );
  });

/** What their phone tells meanwhile of how to understand and to reach them. */
export const changeRemovedContact = (
  orvelId: string,
  { signingPublicKeyB64, relayOnion }: Pick<Contact, "signingPublicKeyB64" | "relayOnion">,
): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      "UPDATE removed_contacts SET signing_public_key_b64 = ?, relay_onion = ? WHERE orvel_id = ?",
      [signingPublicKeyB64 ?? "", relayOnion ?? null, orvelId],
    );
  });
