import { secureStore } from "@/platform/secureStore";
import { inTurn } from "@/utils/inTurn";
import { parseList } from "@/utils/json";
import { firstOpkId } from "./prekeyIds";
import type { StoredSecret } from "./vault";

/**
 * A second copy of the prekey secrets in the secure store, for when the database can't give one.
 * Nothing depends on it, and so nothing fails with it.
 */

const itemsOf = (slot: string) => {
  const prefix = slot === "self" ? "orvel." : `orvel.${slot}.`;
  return {
    spk: (keyId: number) => `${prefix}spkSecret.${keyId}`,
    newestSpk: `${prefix}spkSecret.b64`,
    newestSpkId: `${prefix}spk.keyId`,
    opk: (keyId: number) => `${prefix}opkSecret.${keyId}`,
    opkIds: `${prefix}opkIds.json`,
  };
};

const isNumber = (value: unknown): value is number => typeof value === "number";

export async function mirroredSpkId(slot: string): Promise<number | null> {
  const text = await secureStore.getItem(itemsOf(slot).newestSpkId).catch(() => null);
  return text && /^[1-9]\d*$/.test(text) ? Number(text) : null;
}

export interface MirroredSecrets {
  signedPreKey: { keyId: number; secretStored: StoredSecret };
  opkSecrets: ReadonlyMap<number, StoredSecret>;
}

export const mirrorPreKeys = (slot: string, secrets: MirroredSecrets): Promise<void> =>
  bestEffort(slot, async () => {
    const items = itemsOf(slot);
    const { keyId, secretStored } = secrets.signedPreKey;
    await secureStore.setItem(items.spk(keyId), secretStored);
    await secureStore.setItem(items.newestSpk, secretStored);
    await secureStore.setItem(items.newestSpkId, String(keyId));
    // The list comes first, for an item that it doesn't name would never be deleted. It names every
    // set, also one without one-time prekeys: from these ids follow those of the signed prekeys.
    const mirrored = parseList(await secureStore.getItem(items.opkIds), isNumber) ?? [];
    const ids = new Set([...mirrored, firstOpkId(keyId), ...secrets.opkSecrets.keys()]);
    await secureStore.setItem(items.opkIds, JSON.stringify([...ids]));
    for (const [id, secret] of secrets.opkSecrets) await secureStore.setItem(items.opk(id), secret);
  });

/** Drops the copies of the sets before `oldestSet`; `spkIds` are those of their signed prekeys. */
export const dropMirroredBefore = (
  slot: string,
  oldestSet: number,
  spkIds: readonly number[],
): Promise<void> =>
  bestEffort(slot, async () => {
    const items = itemsOf(slot);
    for (const id of spkIds) await secureStore.deleteItem(items.spk(id));
    const mirrored = parseList(await secureStore.getItem(items.opkIds), isNumber) ?? [];
    const kept = mirrored.filter((id) => id >= firstOpkId(oldestSet));
    for (const id of mirrored) if (!kept.includes(id)) await secureStore.deleteItem(items.opk(id));
    await secureStore.setItem(items.opkIds, JSON.stringify(kept));
  });

const bestEffort = (slot: string, work: () => Promise<void>): Promise<void> =>
  inTurn(`prekeyMirror.${slot}`, work).catch(() => {});
