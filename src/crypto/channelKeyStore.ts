/*
 * Stores each member's sender key as an item of its own in the secure store, and beside them one
 * list per group of the members that have one. The list is how a group's keys are found again, so
 * saving and deleting go through it, while loading a single key reads that key's item directly.
 * Loading or deleting a whole group walks the list.
 */
import { noteIdItems } from "@/platform/secureStore/idItems";
import {
  listAndWrite,
  readStoredList,
  updateStoredList,
  withoutEntry,
} from "@/platform/secureStore/storedList";
import { toB64, tryFromB64 } from "@/utils/encoding";
import { keySafe } from "@/utils/itemName";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { deleteItems, ss } from "@/utils/secureStore";
import { SENDER_KEY_BYTES, type SenderKeyState } from "./channelKey";

/** The sender keys of each group's members, and for each group a list of who has one stored. */

const INDEX = "orvel.channelKeyIndex.v1.";
const indexItem = (groupId: string): string => INDEX + keySafe(groupId);
const keyItem = (groupId: string, memberId: string): string =>
  `orvel.channelKey.v1.${keySafe(groupId)}.${keySafe(memberId)}`;

/**
 * Null, broken JSON, a chain key of another length and a missing iteration all end as null, so a
 * damaged item reads like an absent one.
 */
function parseSenderKey(text: string | null): SenderKeyState | null {
  const { chainKeyB64, iteration } = parseRecord(text) ?? {};
  const chainKey = tryFromB64(chainKeyB64, SENDER_KEY_BYTES);
  return chainKey && isNumber(iteration) ? { chainKey, iteration } : null;
}

export async function saveSenderKey(
  groupId: string,
  memberId: string,
  { chainKey, iteration }: SenderKeyState,
): Promise<void> {
  // Made before the first await, so a caller that changes chainKey afterwards doesn't change what
  // is stored.
  const text = JSON.stringify({ chainKeyB64: toB64(chainKey), iteration });
  await noteIdItems([indexItem(groupId)]);
  await listAndWrite(indexItem(groupId), memberId, () => ss.set(keyItem(groupId, memberId), text));
}

export const loadSenderKey = async (
  groupId: string,
  memberId: string,
): Promise<SenderKeyState | null> => parseSenderKey(await ss.get(keyItem(groupId, memberId)));

export async function deleteSenderKey(groupId: string, memberId: string): Promise<void> {
  await updateStoredList(indexItem(groupId), isText, async (members) => {
    // Deleted before the shortened list is returned: if this throws, the member stays listed and
    // the key can still be found.
    await ss.delete(keyItem(groupId, memberId));
    return withoutEntry(members, memberId);
  });
}

export async function loadAllSenderKeysForChannel(
  groupId: string,
): Promise<Map<string, SenderKeyState>> {
  const members = await readStoredList(indexItem(groupId), isText);
  const keys = new Map<string, SenderKeyState>();
  for (const memberId of members) {
    const key = await loadSenderKey(groupId, memberId);
    // A listed member whose key is gone or unreadable is left out, and the others still load.
    if (key) keys.set(memberId, key);
  }
  return keys;
}

/** Never fails. */
export const deleteAllSenderKeysForChannel = (groupId: string): Promise<void> =>
  deleteSenderKeysIn(indexItem(groupId)).catch(() => {});

/** The items that keep the keys of these groups together. */
export const senderKeyLists = (groupIds: readonly string[]): string[] => groupIds.map(indexItem);

/**
 * Key items begin with "orvel.channelKey.v1.", which doesn't match this prefix.
 */
export const isSenderKeyList = (item: string): boolean => item.startsWith(INDEX);

/** Deletes such an item with its keys. Fails when a key is left; then the list stays, so that it is found. */
export async function deleteSenderKeysIn(list: string): Promise<void> {
  // This is the group's name as keySafe has already written it, such as "g-_". keyItem applies
  // keySafe again, so the names only match as long as keySafe leaves its own output unchanged.
  const group = list.slice(INDEX.length);
  await updateStoredList(list, isText, async (members) => {
    await deleteItems(members.map((memberId) => keyItem(group, memberId)));
    // Null removes the list itself, and is reached only once deleteItems has succeeded.
    return null;
  });
}
