import { toB64, tryFromB64 } from "@/utils/encoding";
import { keySafe } from "@/utils/itemName";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { ss } from "@/utils/secureStore";
import { readStoredList, updateStoredList, withEntry, withoutEntry } from "@/utils/storedList";
import { SENDER_KEY_BYTES, type SenderKeyState } from "./channelKey";

/** The sender keys of each group's members, and for each group a list of who has one stored. */

const keyItem = (groupId: string, memberId: string): string =>
  `orvel.channelKey.v1.${keySafe(groupId)}.${keySafe(memberId)}`;
const indexItem = (groupId: string): string => `orvel.channelKeyIndex.v1.${keySafe(groupId)}`;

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
  const text = JSON.stringify({ chainKeyB64: toB64(chainKey), iteration });
  await updateStoredList(indexItem(groupId), isText, async (members) => {
    await ss.set(keyItem(groupId, memberId), text);
    return withEntry(members, memberId);
  });
}

export const loadSenderKey = async (
  groupId: string,
  memberId: string,
): Promise<SenderKeyState | null> => parseSenderKey(await ss.get(keyItem(groupId, memberId)));

export async function deleteSenderKey(groupId: string, memberId: string): Promise<void> {
  await updateStoredList(indexItem(groupId), isText, async (members) => {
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
    if (key) keys.set(memberId, key);
  }
  return keys;
}

/** Never fails. The list stays while one of its keys couldn't be deleted, so that it is found. */
export async function deleteAllSenderKeysForChannel(groupId: string): Promise<void> {
  await updateStoredList(indexItem(groupId), isText, async (members) => {
    const deletions = members.map((memberId) => ss.delete(keyItem(groupId, memberId)));
    const results = await Promise.allSettled(deletions);
    return results.some(({ status }) => status === "rejected") ? members : null;
  }).catch(() => {});
}
