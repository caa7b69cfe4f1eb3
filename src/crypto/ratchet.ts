import { isVaultKey, type KeyRef, type KeyRefPair } from "./keyRefs";
import { MAX_SKIPPED, type RatchetHeader, type RatchetInfo } from "./ratchetCodec";
import { type VaultKey, vault } from "./vault";

export {
  decapsulateWith,
  dhWith,
  isVaultKey,
  type KeyRef,
} from "./keyRefs";
export { reviveRatchetState, serializeRatchetState } from "./ratchetText";

/** What the peer needs to answer the key agreement that opened a session. */
export interface X3dhInit {
  aliceEKB64: string;
  spkId: number;
  opkId: number | null;
  pqCtB64?: string;
}

/** One conversation's ratchet: the state, which only the vault can open, and a plain summary. */
export interface RatchetSession {
  slot: string;
  /** Never changed in place, so copies of a session may share it. */
  sealed: Uint8Array;
  info: RatchetInfo;
  x3dhInit?: X3dhInit;
  createdAtMs?: number;
}

export const MAX_SKIPPED_KEYS = MAX_SKIPPED;

/** The message is further ahead than one step may go. */
export const isTooFarAhead = (error: unknown): boolean =>
  error instanceof Error && error.message === "Too many skipped messages";

export function initRatchet(
  slot: string,
  rootKey: Uint8Array,
  peerRatchetKey: Uint8Array,
  isInitiator: boolean,
  ownSpk?: KeyRefPair | null,
  ownPqSpk?: KeyRefPair | null,
  peerPqKey?: Uint8Array | null,
): RatchetSession {
  const start = isInitiator
    ? startAsInitiator(slot, rootKey, peerRatchetKey, ownSpk ?? ownPqSpk, peerPqKey)
    : startAsReceiver(slot, rootKey, ownSpk, ownPqSpk);
  return { slot, ...start, createdAtMs: Date.now() };
}

function startAsInitiator(
  slot: string,
  rootKey: Uint8Array,
  peerRatchetKey: Uint8Array,
  ownPair: KeyRefPair | null | undefined,
  peerPqKey: Uint8Array | null | undefined,
) {
  if (ownPair) {
    throw new Error("Ratchet: the initiator starts from a fresh pair (no initial DHs/PQs)");
  }
  // The vault wipes the root key that it is given.
  return vault.ratchetInitAlice(slot, Uint8Array.from(rootKey), peerRatchetKey, peerPqKey);
}

function startAsReceiver(
  slot: string,
  rootKey: Uint8Array,
  ownSpk: KeyRefPair | null | undefined,
  ownPqSpk: KeyRefPair | null | undefined,
) {
  if (!ownSpk) throw new Error("Ratchet: the receiver must start from its SPK pair");
  const temporary: VaultKey[] = [];
  const held = (ref: KeyRef, type: "x25519prekey" | "mlkem768"): VaultKey => {
    if (isVaultKey(ref)) return ref;
    const { key } = vault.import(slot, type, Uint8Array.from(ref));
    temporary.push(key);
    return key;
  };
  try {
    const spk = held(ownSpk.secretKey, "x25519prekey");
    const pqSpk = ownPqSpk ? held(ownPqSpk.secretKey, "mlkem768") : null;
    if (spk.slot !== slot || (pqSpk && pqSpk.slot !== slot)) {
      throw new Error("Ratchet: SPK/PQSPK of another profile");
    }
    return vault.ratchetInitBob(Uint8Array.from(rootKey), spk, pqSpk);
  } finally {
    for (const key of temporary) vault.release(key);
  }
}

export function ratchetEncrypt(
  session: RatchetSession,
  plaintext: Uint8Array,
): { ciphertext: Uint8Array; nonce: Uint8Array; header: RatchetHeader } {
  const { sealed, info, header, nonce, ciphertext } = vault.ratchetEncrypt(
    session.slot,
    session.sealed,
    plaintext,
  );
  session.sealed = sealed;
  session.info = info;
  return { ciphertext, nonce, header };
}

/** Null, with the session as it was, when the message doesn't authenticate. */
export function ratchetDecrypt(
  session: RatchetSession,
  header: RatchetHeader,
  ciphertext: Uint8Array,
  nonce: Uint8Array,
): Uint8Array | null {
  const opened = vault.ratchetDecrypt(session.slot, session.sealed, header, ciphertext, nonce);
  if (!opened) return null;
  session.sealed = opened.sealed;
  session.info = opened.info;
  return opened.plaintext;
}

export const cloneState = (session: RatchetSession): RatchetSession => ({
  ...session,
  info: { ...session.info },
  ...(session.x3dhInit && { x3dhInit: { ...session.x3dhInit } }),
});

/** Keeps the newest `maxCount` keys of messages that haven't come yet. */
export function trimOldSkippedKeys(session: RatchetSession, maxCount: number): void {
  if (maxCount < 0) return;
  const { sealed, info } = vault.ratchetTrim(session.slot, session.sealed, maxCount);
  session.sealed = sealed;
  session.info = info;
}
