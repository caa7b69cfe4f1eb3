import { files } from "@/platform/files";
import { fromB64, toHex } from "@/utils/encoding";
import { isText } from "@/utils/json";
import { messageOf } from "@/utils/messageOf";
import { ss } from "@/utils/secureStore";
import { databaseFileOf, dbEncKeySlot, getActiveDbSlot, slotOfDatabaseFile } from "@/utils/slots";
import { closeQuietly, databaseFolder, openWithKey } from "../connection/databaseFile";
import { isKeyMismatch } from "../connection/errors";

/** All profiles of a phone keep their media in one folder, and two can have the same picture. */

/** Nobody can look at that profile's messages, or none of them has been noted here yet. */
const showsNothing = (error: unknown): boolean =>
  isKeyMismatch(error) || messageOf(error).includes("no such table");

/** On a connection of its own, which changes nothing. */
export async function readFileNames(
  slot: string,
  sql: string,
  values: readonly string[] = [],
): Promise<string[]> {
  const key = await ss.get(dbEncKeySlot(slot));
  if (!key) return [];
  const db = await openWithKey(databaseFileOf(slot), toHex(fromB64(key)));
  try {
    return (await db.all<{ file: string }>(sql, values)).map(({ file }) => file);
  } catch (error) {
    if (showsNothing(error)) return [];
    throw error;
  } finally {
    await closeQuietly(db);
  }
}

/** All that a profile has, also what it was about to delete. */
export const mediaOfProfile = (slot: string): Promise<string[]> =>
  readFileNames(slot, "SELECT file FROM media_uses UNION SELECT file FROM left_media");

/** The pictures of its groups, as they are stored. */
export const groupPicturesOfProfile = (slot: string): Promise<string[]> =>
  readFileNames(slot, "SELECT avatar_image AS file FROM groups WHERE avatar_image IS NOT NULL");

/** Which of the files messages of profiles other than the active one show. */
export async function shownByOtherProfiles(names: readonly string[]): Promise<string[]> {
  if (names.length === 0) return [];
  const slots = (await files.list(databaseFolder())).map(slotOfDatabaseFile).filter(isText);
  const shown: string[] = [];
  for (const slot of slots) {
    if (slot === getActiveDbSlot()) continue;
    const those = "file IN (SELECT value FROM json_each(?))";
    const sql = `SELECT DISTINCT file FROM media_uses WHERE ${those}`;
    shown.push(...(await readFileNames(slot, sql, [JSON.stringify(names)])));
  }
  return shown;
}
