import { inLanes } from "@/utils/inLanes";
import { inTurn } from "@/utils/inTurn";
import { parseList } from "@/utils/json";
import { locks } from "@/utils/locks";
import { deleteItems, ss } from "@/utils/secureStore";
import { slotItem } from "@/utils/slots";
import { firstOpkId, setOfOpk } from "./prekeyIds";
import type { StoredSecret } from "./vault";

/**
 * A second copy of the prekey secrets in the secure store, for when the database can't give one.
 * Nothing depends on it, and so nothing fails with it.
 */

/** Items written at once: more than that can be too much for a phone's key store. */
const LANES = 10;

const itemsOf = (slot: string) => ({
  spk: (keyId: number) => slotItem(slot, `spkSecret.${keyId}`),
  newestSpk: slotItem(slot, "spkSecret.b64"),
  newestSpkId: slotItem(slot, "spk.keyId"),
  opk: (keyId: number) => slotItem(slot, `opkSecret.${keyId}`),
  opkIds: slotItem(slot, "opkIds.json"),
});

const read = (item: string): Promise<StoredSecret | null> => ss.get(item).catch(() => null);

export const loadMirroredSpk = (slot: string, keyId: number): Promise<StoredSecret | null> =>
  read(itemsOf(slot).spk(keyId));

export const loadNewestMirroredSpk = (slot: string): Promise<StoredSecret | null> =>
  read(itemsOf(slot).newestSpk);

export const loadMirroredOpk = (slot: string, keyId: number): Promise<StoredSecret | null> =>
  read(itemsOf(slot).opk(keyId));

export const forgetMirroredOpk = (slot: string, keyId: number): Promise<void> =>
  ss.delete(itemsOf(slot).opk(keyId)).catch(() => {});

const isId = (value: unknown): value is number => Number.isSafeInteger(value);

/** The ids of one-time prekeys that have had an item. At least one stands for each set. */
const mirroredOpkIds = async (slot: string): Promise<number[]> =>
  parseList(await ss.get(itemsOf(slot).opkIds), isId) ?? [];

export async function mirroredSpkId(slot: string): Promise<number | null> {
  const text = await read(itemsOf(slot).newestSpkId);
  return text && /^[1-9]\d*$/.test(text) ? Number(text) : null;
}

const inMirrorTurn = <T>(slot: string, work: () => Promise<T>): Promise<T> =>
  inTurn(locks.prekeyMirror(slot), work);

export interface PreKeySecrets {
  signedPreKey: { keyId: number; secretStored: StoredSecret };
  opkSecrets: ReadonlyMap<number, StoredSecret>;
}

export const mirrorPreKeys = (slot: string, secrets: PreKeySecrets): Promise<void> =>
  inMirrorTurn(slot, async () => {
    const items = itemsOf(slot);
    const { keyId, secretStored } = secrets.signedPreKey;
    // The list comes first, for an item that it doesn't name would never be deleted. It names every
    // set, also one without one-time prekeys: from these ids follow those of the signed prekeys.
    const mirrored = await mirroredOpkIds(slot);
    const ids = new Set([...mirrored, firstOpkId(keyId), ...secrets.opkSecrets.keys()]);
    await ss.set(items.opkIds, JSON.stringify([...ids]));
    await Promise.all([
      ss.set(items.spk(keyId), secretStored),
      ss.set(items.newestSpk, secretStored),
      ss.set(items.newestSpkId, String(keyId)),
    ]);
    await inLanes([...secrets.opkSecrets], LANES, ([id, secret]) => ss.set(items.opk(id), secret));
  }).catch(() => {});

/**
 * Drops the copies of the sets before `oldestSet`; `spkIds` are those of their signed prekeys that are still
 * known. Others went before the phone died: an item that the list no longer tells of would outlast a wipe.
 */
export const dropMirroredBefore = (
  slot: string,
  oldestSet: number,
  spkIds: readonly number[],
): Promise<void> =>
  inMirrorTurn(slot, async () => {
    const items = itemsOf(slot);
    const mirrored = await mirroredOpkIds(slot);
    const isKept = (id: number) => id >= firstOpkId(oldestSet);
    const expired = mirrored.filter((id) => !isKept(id));
    const allSpkIds = new Set([...spkIds, ...expired.map(setOfOpk)]);
    await deleteItems([...[...allSpkIds].map(items.spk), ...expired.map(items.opk)]);
    await ss.set(items.opkIds, JSON.stringify(mirrored.filter(isKept)));
  }).catch(() => {});

/** For a slot that is deleted. After a failure it can be called again: the list goes last. */
export const deleteMirror = (slot: string): Promise<void> =>
  inMirrorTurn(slot, async () => {
    const items = itemsOf(slot);
    const opkIds = await mirroredOpkIds(slot);
    const newestSpkId = await mirroredSpkId(slot);
    // In earlier versions the two kinds of ids had nothing to do with each other.
    const spkIds = new Set([...opkIds, ...opkIds.map(setOfOpk), newestSpkId ?? 1]);
    await deleteItems([...opkIds.map(items.opk), ...[...spkIds].map(items.spk)]);
    await deleteItems([items.opkIds, items.newestSpk, items.newestSpkId]);
  });
