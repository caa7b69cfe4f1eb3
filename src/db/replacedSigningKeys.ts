import { withDb } from "./core";

/**
 * Signing keys of contacts that gave way to another one on a relay's word alone. Which of them was
 * the lie shows when a message opens with one.
 */

export const keepReplacedSigningKey = (orvelId: string, publicKeyB64: string): Promise<void> =>
  withDb(async (db) => {
    await db.run(
      "INSERT INTO replaced_signing_keys (orvel_id, public_key_b64) VALUES (?, ?) ON CONFLICT DO NOTHING",
      [orvelId, publicKeyB64],
    );
  });

export const replacedSigningKeys = (orvelId: string): Promise<string[]> =>
  withDb(async (db) => {
    const rows = await db.all<{ public_key_b64: string }>(
      "SELECT public_key_b64 FROM replaced_signing_keys WHERE orvel_id = ?",
      [orvelId],
    );
    return rows.map(({ public_key_b64 }) => public_key_b64);
  });
