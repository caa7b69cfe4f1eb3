import type { Identity } from "@/crypto/identity";
import { loadMirroredOpk, loadMirroredSpk, loadNewestMirroredSpk } from "@/crypto/prekeyMirror";
import { initRatchet, type RatchetSession, type X3dhInit } from "@/crypto/ratchet";
import {
  type StoredSecret,
  type VaultKey,
  type VaultKeyType,
  VaultKeyUnavailableError,
  vault,
} from "@/crypto/vault";
import { performX3DHReceiver, shouldUsePqReceiver } from "@/crypto/x3dh";
import {
  getPqSpkKeyId,
  guardProfile,
  loadLatestSpkSecret,
  loadOpkSecret,
  loadPqSpkSecret,
  loadSpkSecret,
  perProfile,
  prekeyIds,
  tryForProfile,
} from "@/db/local";
import { fromB64 } from "@/utils/encoding";

/** Answers the openings of peers with the secrets of the prekeys that they were made for. */

const openHandles = perProfile(() => new Map<string, { epoch: number; key: VaultKey }>());

/** An open key of a stored prekey secret. It stays open, for more messages need it. */
export function prekeyHandle(slot: string, type: VaultKeyType, stored: StoredSecret): VaultKey {
  const name = `${type} ${stored}`;
  const epoch = vault.epoch();
  const open = openHandles().get(name);
  if (open?.epoch === epoch) return open.key;
  const { key } = vault.openStored(slot, type, stored);
  openHandles().set(name, { epoch, key });
  return key;
}

const findSpkSecret = async (slot: string, spkId: number): Promise<StoredSecret | null> =>
  (await loadSpkSecret(spkId)) ??
  (await tryForProfile(loadMirroredSpk(slot, spkId))) ??
  (await loadLatestSpkSecret())?.b64 ??
  (await tryForProfile(loadNewestMirroredSpk(slot)));

const findOpkSecret = async (slot: string, opkId: number): Promise<StoredSecret | null> =>
  (await loadOpkSecret(opkId)) ?? (await tryForProfile(loadMirroredOpk(slot, opkId)));

/**
 * An opening doesn't name its post-quantum prekey. It has the id of the signed one, unless it had
 * to be made again.
 */
async function pqPrekeyIds(spkId: number): Promise<number[]> {
  const current = await tryForProfile(getPqSpkKeyId());
  const all = await prekeyIds("pqspk");
  return [...new Set([spkId, current, ...all])]
    .filter((id) => id !== null)
    .filter((id) => all.includes(id));
}

/**
 * Null for keys of the peer's that are none. As an error it would keep the envelope at the relay, which
 * sends it, and all mail of its day, at every start.
 */
function rootKeyFrom(agree: () => Uint8Array): Uint8Array | null {
  try {
    return agree();
  } catch (error) {
    if (error instanceof VaultKeyUnavailableError) throw error;
    return null;
  }
}

interface OpeningAnswer<T> {
  result: T;
  /** The peer could have used post-quantum material, and hasn't. */
  isDowngrade: boolean;
}

/**
 * Gives the sessions that the opening may have begun to `read`, until it reads the message in one.
 * Null when it doesn't, or when a secret is missing.
 */
export async function answerOpening<T extends object>(
  identity: Identity,
  peerPublicKeyB64: string,
  opening: X3dhInit,
  ratchetKeyB64: string,
  read: (session: RatchetSession) => T | null,
): Promise<OpeningAnswer<T> | null> {
  const { slot } = identity.secretKey;
  const { spkId, opkId, aliceEKB64, pqCtB64 } = opening;
  const checkProfile = guardProfile();
  const spkSecret = await findSpkSecret(slot, spkId);
  const opkSecret = opkId === null ? null : await findOpkSecret(slot, opkId);
  checkProfile();
  if (!spkSecret || (opkId !== null && !opkSecret)) return null;
  const pqIds = await pqPrekeyIds(spkId);
  const usesPq = shouldUsePqReceiver(pqIds.length > 0, pqCtB64 !== undefined) === "v2";

  const spk = prekeyHandle(slot, "x25519prekey", spkSecret);
  const opk = opkSecret ? vault.openStored(slot, "x25519prekey", opkSecret).key : null;
  const pairOf = (key: VaultKey) => ({ publicKey: key.publicKey, secretKey: key });
  const tryWith = (pq: VaultKey | null): T | null => {
    const rootKey = rootKeyFrom(() =>
      performX3DHReceiver(
        identity,
        spk,
        opk,
        fromB64(peerPublicKeyB64),
        fromB64(aliceEKB64),
        pq && pqCtB64 ? { cipherText: fromB64(pqCtB64), pqSpkSecret: pq } : null,
      ),
    );
    if (!rootKey) return null;
    try {
      const peerKey = fromB64(ratchetKeyB64);
      return read(initRatchet(slot, rootKey, peerKey, false, pairOf(spk), pq && pairOf(pq)));
    } finally {
      rootKey.fill(0);
    }
  };
  try {
    if (!usesPq) {
      const result = tryWith(null);
      return result && { result, isDowngrade: pqIds.length > 0 };
    }
    for (const pqId of pqIds) {
      const secret = await loadPqSpkSecret(pqId);
      const result = secret && tryWith(prekeyHandle(slot, "mlkem768", secret));
      if (result) return { result, isDowngrade: false };
    }
    return null;
  } finally {
    if (opk) vault.release(opk);
  }
}
