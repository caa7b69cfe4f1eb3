import { nacl } from "@/crypto/primitives";
import { toB64 } from "@/utils/encoding";
import { isRecord, isText } from "@/utils/json";
import { ss } from "@/utils/secureStore";

/**
 * Keys that open sealed notification previews, a new one each week. Only a notification extension
 * needs them, and Android has none: the app never tells anybody of such a key.
 */

export interface NotifyKeyRecord {
  /** The number of its week. */
  e: number;
  pk: string;
  sk: string;
}

export const NOTIFY_EPOCH_MS = 604_800_000;
export const NOTIFY_KEEP = 3;

export const notifyEpoch = (time: number): number => Math.floor(time / NOTIFY_EPOCH_MS);

export const notifyPreviewsSupported = (): boolean => false;
export const ensureNotifyKeys = async (
  _slot: string,
  _now?: number,
): Promise<NotifyKeyRecord[]> => [];
export const currentNotifyCap = async (_slot: string): Promise<string | null> => null;

export const deleteNotifyKeys = (slot: string): Promise<void> =>
  ss.delete(`orvel.notifyKeys.${slot}`).catch(() => {});

const isNotifyKey = (value: unknown): value is NotifyKeyRecord =>
  isRecord(value) && Number.isInteger(value.e) && isText(value.pk) && isText(value.sk);

/** The newest first. */
export function rotateNotifyKeys(
  stored: readonly unknown[],
  now: number,
  makeKeyPair: () => { publicKey: Uint8Array; secretKey: Uint8Array } = nacl.box.keyPair,
): { records: NotifyKeyRecord[]; changed: boolean } {
  const epoch = notifyEpoch(now);
  const usable = stored.filter(isNotifyKey).filter(({ e }) => e <= epoch);
  const records = [...usable].sort((a, b) => b.e - a.e);
  const isDue = records[0]?.e !== epoch;
  if (isDue) {
    const { publicKey, secretKey } = makeKeyPair();
    records.unshift({ e: epoch, pk: toB64(publicKey), sk: toB64(secretKey) });
    secretKey.fill(0);
  }
  const changed = isDue || usable.length < stored.length || records.length > NOTIFY_KEEP;
  return { records: records.slice(0, NOTIFY_KEEP), changed };
}
