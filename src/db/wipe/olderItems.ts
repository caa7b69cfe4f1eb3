import { senderKeyLists } from "@/crypto/channelKeyStore";
import { files } from "@/platform/files";
import { noteOlderItems } from "@/platform/secureStore/idItems";
import type { SqliteConnection } from "@/platform/sqlite/types";
import { withTimeLimit } from "@/platform/time/timeLimit";
import { fromB64, toHex } from "@/utils/encoding";
import { ss } from "@/utils/secureStore";
import { databaseFileOf, dbEncKeySlot, getActiveDbSlot, slotItem } from "@/utils/slots";
import { closeQuietly, databaseFolder, openWithKey } from "../connection/databaseFile";
import { withDb } from "../core";

/** Earlier versions listed no items that are named after ids. A profile's database tells them, once. */

const LIMIT_MS = 3_000;

const PEER_ITEMS = ["orvel.mailboxRoot.peer.", "orvel.deliveryToken.peer.", "orvel.wallpaper."];

const identityItems = (slot: string, ownId: string): string[] => [
  slotItem(slot, `self.ratchet.${ownId}`),
  `orvel.pbh.${ownId}`,
  `orvel.did.v1.${ownId}`,
];

/** Removed contacts may have left a trace in these. A database of long ago lacks some of them. */
const FORMER_PEERS = [
  "SELECT contact_id AS id FROM call_history",
  "SELECT orvel_id AS id FROM former_sessions",
  "SELECT DISTINCT sender_id AS id FROM handled_envelopes WHERE sender_id <> ''",
];

async function findNames(db: SqliteConnection, slot: string): Promise<string[]> {
  const ids = async (sql: string) => (await db.all<{ id: string }>(sql)).map(({ id }) => id);
  const peerIds = await ids("SELECT orvel_id AS id FROM contacts");
  for (const sql of FORMER_PEERS) peerIds.push(...(await ids(sql).catch(() => [])));
  const ownIds = await ids("SELECT orvel_id AS id FROM identity");
  return [
    ...new Set(peerIds.flatMap((id) => PEER_ITEMS.map((start) => start + id))),
    ...ownIds.flatMap((id) => identityItems(slot, id)),
    ...senderKeyLists(await ids("SELECT id FROM groups")),
  ];
}

type Search = (slot: string) => Promise<string[]>;

/** On a connection of its own, so that it neither waits for other work nor makes a key or a file. */
export const searchAlone: Search = (slot) =>
  withTimeLimit(LIMIT_MS, `the search in ${slot} timed out`, async () => {
    const fileName = databaseFileOf(slot);
    const key = await ss.get(dbEncKeySlot(slot));
    const { exists, size } = await files.info(databaseFolder() + fileName);
    if (!key || !exists || size === 0) return [];
    const db = await openWithKey(fileName, toHex(fromB64(key)));
    try {
      return await findNames(db, slot);
    } finally {
      await closeQuietly(db);
    }
  });

/** While the app is in use, a second connection could make the active profile's writes fail. */
const searchInTurn: Search = (slot) =>
  slot === getActiveDbSlot() ? withDb((db) => findNames(db, slot)) : searchAlone(slot);

/** Never fails: a profile that can't be searched is tried again the next time. */
export async function listOlderItems(
  slots: readonly string[],
  search: Search = searchInTurn,
): Promise<void> {
  await Promise.allSettled(slots.map((slot) => noteOlderItems(slot, () => search(slot))));
}
