/*
 * Collects the ids that a profile's database holds: its own, those of its contacts and those of
 * its groups. `readProfileIds` finds the key and the file of a slot, opens the database and hands
 * the connection to `readIds`. `addProfileIds` then folds the result into the ids gathered so far,
 * so several profiles can be added one after another.
 */
import { files } from "@/platform/files";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { fromB64, toHex } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { withTimeLimit } from "@/utils/timeLimit";
import { closeQuietly, databaseFolder, openWithKey } from "../connection/databaseFile";
import { databaseFileOf, dbEncKeySlot } from "../slots";
import type { WipeIds } from "./mark";

/**
 * One limit spans the whole search: key lookup, file check, opening, the three queries and
 * closing.
 */
const LIMIT_MS = 3_000;

interface ProfileIds {
  ownId: string | null;
  peerIds: string[];
  groupIds: string[];
}

/**
 * The same object serves each early return, so its arrays must not be changed in place;
 * `addProfileIds` copies out of them.
 */
const NOTHING: ProfileIds = { ownId: null, peerIds: [], groupIds: [] };

async function readIds(db: SqliteConnection, slot: string): Promise<ProfileIds> {
  const column = async (sql: string, values: string[] = []) =>
    (await db.all<{ id: string }>(sql, values)).map(({ id }) => id);
  // Without a row for this slot the list is empty, and the default turns the missing own id into
  // null.
  const [ownId = null] = await column("SELECT orvel_id AS id FROM identity WHERE slot = ?", [slot]);
  // The queries run one after another on the one connection. If one fails, the whole read fails,
  // so a partial list never passes for a full one.
  return {
    ownId,
    peerIds: await column("SELECT orvel_id AS id FROM contacts"),
    groupIds: await column("SELECT id FROM groups"),
  };
}

/**
 * Reads the ids in a profile's database on a connection of its own, so that it neither waits for
 * other work nor makes a key or a file that is missing.
 */
export const readProfileIds = (slot: string): Promise<ProfileIds> =>
  withTimeLimit(LIMIT_MS, `ids of ${slot} timed out`, async () => {
    const fileName = databaseFileOf(slot);
    const key = await ss.get(dbEncKeySlot(slot));
    const { exists, size } = await files.info(databaseFolder() + fileName);
    // An empty file counts like a missing one. The caller gets the same empty lists as from a
    // database without rows.
    if (!key || !exists || size === 0) return NOTHING;
    const db = await openWithKey(fileName, toHex(fromB64(key)));
    try {
      // The await matters: a bare return would let `finally` close the connection while the
      // queries still run.
      return await readIds(db, slot);
    } finally {
      await closeQuietly(db);
    }
  });

/**
 * Builds a new object and leaves `ids` as it was. Sets drop repeated ids and keep the first order:
 * peers a, b joined with b, c give a, b, c. Own ids are kept by slot, so a second result for the
 * same slot replaces the first, while one without an own id leaves the earlier entry alone.
 */
export const addProfileIds = (ids: WipeIds, slot: string, profile: ProfileIds): WipeIds => ({
  ownIds: profile.ownId ? { ...ids.ownIds, [slot]: profile.ownId } : ids.ownIds,
  peerIds: [...new Set([...ids.peerIds, ...profile.peerIds])],
  groupIds: [...new Set([...ids.groupIds, ...profile.groupIds])],
});
