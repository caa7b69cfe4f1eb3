/*
 * Runs the ratchet's steps inside the crypto module, so that a state is seen here just in its
 * sealed form. Each operation makes empty buffers for the slot with newState, lets the module fill
 * them, turns the result code into an error or a null, and only then reads the buffers. The sealed
 * state that comes back is the one to hand in at the next step. Failures of the ratchet get their
 * own messages; the rest go through the check that the whole vault shares.
 */
import { OrvelSodium } from "@/platform/sodium";
import {
  ORVEL_ERATCHET_DOWNGRADE,
  ORVEL_ERATCHET_LOW_ORDER,
  ORVEL_ERATCHET_NO_CHAIN,
  ORVEL_ERATCHET_PQ,
  ORVEL_ERATCHET_STATE,
  ORVEL_ERATCHET_TOO_MANY_SKIPPED,
  ORVEL_EVERIFY,
} from "@/platform/sodium/types";
import { concatBytes } from "@/utils/encoding";
import {
  decodeRatchetInfo,
  packRatchetHeader,
  RATCHET_HEADER_LEN,
  RATCHET_INFO_LEN,
  RATCHET_STATE_LEN,
  type RatchetHeader,
  type RatchetInfo,
  unpackRatchetHeader,
} from "./ratchetCodec";
import { check, needType, newBlob, slotBytes, type VaultKey } from "./vaultKeys";

const NONCE_LEN = 24;
const TAG_LEN = 16;
/**
 * Stands for a post-quantum key that isn't there, since the module is handed a byte array in that
 * place either way.
 */
const NOTHING = new Uint8Array(0);

/** A ratchet state that only the vault can open, and what may be known about it. */
interface SealedRatchet {
  sealed: Uint8Array;
  info: RatchetInfo;
}

const refusals = new Map([
  [ORVEL_ERATCHET_STATE, "Ratchet: sealed state rejected (another profile, tampered or corrupt)"],
  [ORVEL_ERATCHET_TOO_MANY_SKIPPED, "Too many skipped messages"],
  [ORVEL_ERATCHET_LOW_ORDER, "Ratchet: all-zero DH output — low-order point attack"],
  [
    ORVEL_ERATCHET_DOWNGRADE,
    "Ratchet: missing PQ material on hybrid session — possible downgrade attack",
  ],
  [ORVEL_ERATCHET_PQ, "Ratchet: bad or all-zero ML-KEM material"],
]);

/**
 * The missing chain has a text per operation, the other refusals have a fixed one. ORVEL_OK and
 * ORVEL_ENOKEY aren't in the map and fall through to check, which returns for the first and throws
 * VaultKeyUnavailableError for the second.
 */
function needOk(code: number, operation: string, withoutChain: string): void {
  const refusal = code === ORVEL_ERATCHET_NO_CHAIN ? withoutChain : refusals.get(code);
  if (refusal) throw new Error(refusal);
  check(code, operation);
}

/** Room for the state that one step of the ratchet leaves. */
function newState(slot: string) {
  const name = slotBytes(slot);
  const sealed = newBlob(slot, RATCHET_STATE_LEN);
  const info = new Uint8Array(RATCHET_INFO_LEN);
  // The info is decoded when read is called, so call it after the module has filled the buffers
  // and its code was found good.
  return { name, sealed, info, read: () => ({ sealed, info: decodeRatchetInfo(info) }) };
}

/** The vault's operations on ratchet states. Root keys and plain states are wiped after use. */
export const vaultRatchet = {
  ratchetInitAlice(
    slot: string,
    rootKey: Uint8Array,
    theirRatchetPublic: Uint8Array,
    theirMlkemPublic?: Uint8Array | null,
  ): SealedRatchet {
    // The slot's name is checked inside the try block, so a bad name wipes the root key as well.
    try {
      const { name, sealed, info, read } = newState(slot);
      const theirPq = theirMlkemPublic ?? NOTHING;
      needOk(
        OrvelSodium.ratchetInitAlice(sealed, info, name, rootKey, theirRatchetPublic, theirPq),
        "ratchetInitAlice",
        "Ratchet: init failed",
      );
      return read();
    } finally {
      // This is the caller's own array: whoever still needs the root key has to copy it before the
      // call.
      rootKey.fill(0);
    }
  },

  ratchetInitBob(
    rootKey: Uint8Array,
    signedPrekey: VaultKey,
    mlkemPrekey?: VaultKey | null,
  ): SealedRatchet {
    try {
      // An x25519prekey passes as well, by the rule in needType.
      needType(signedPrekey, "x25519", "ratchetInitBob");
      if (mlkemPrekey) needType(mlkemPrekey, "mlkem768", "ratchetInitBob");
      // The new state is sealed for one slot, the signed prekey's, so both keys have to belong to
      // it.
      if (mlkemPrekey && mlkemPrekey.slot !== signedPrekey.slot) {
        throw new Error("vault: ratchetInitBob: SPK and PQSPK of different profiles");
      }
      const { name, sealed, info, read } = newState(signedPrekey.slot);
      const pqHandle = mlkemPrekey?.handle ?? NOTHING;
      needOk(
        OrvelSodium.ratchetInitBob(sealed, info, name, rootKey, signedPrekey.handle, pqHandle),
        "ratchetInitBob",
        "Ratchet: init failed",
      );
      return read();
    } finally {
      rootKey.fill(0);
    }
  },

  ratchetEncrypt(
    slot: string,
    state: Uint8Array,
    message: Uint8Array,
  ): SealedRatchet & { header: RatchetHeader; nonce: Uint8Array; ciphertext: Uint8Array } {
    const { name, sealed, info, read } = newState(slot);
    const header = new Uint8Array(RATCHET_HEADER_LEN);
    // The module writes the nonce and the ciphertext with its tag into one array. A message of 5
    // bytes needs 24 + 5 + 16 = 45: bytes 0 to 23 are the nonce, the other 21 the ciphertext.
    const box = new Uint8Array(NONCE_LEN + message.length + TAG_LEN);
    needOk(
      OrvelSodium.ratchetEncrypt(sealed, info, header, box, name, state, message),
      "ratchetEncrypt",
      "Cannot encrypt without a sender chain key",
    );
    return {
      ...read(),
      header: unpackRatchetHeader(header),
      nonce: box.slice(0, NONCE_LEN),
      ciphertext: box.slice(NONCE_LEN),
    };
  },

  /** Null when the message does not authenticate. */
  ratchetDecrypt(
    slot: string,
    state: Uint8Array,
    header: RatchetHeader,
    ciphertext: Uint8Array,
    nonce: Uint8Array,
  ): (SealedRatchet & { plaintext: Uint8Array }) | null {
    // Without this, a ciphertext of 10 bytes would ask for a plaintext array of length -6 below,
    // which throws instead of giving null.
    if (nonce.length !== NONCE_LEN || ciphertext.length < TAG_LEN) return null;
    const { name, sealed, info, read } = newState(slot);
    const packed = packRatchetHeader(header);
    // The same layout that ratchetEncrypt splits: the nonce first, then the ciphertext with its
    // tag.
    const box = concatBytes(nonce, ciphertext);
    const plaintext = new Uint8Array(ciphertext.length - TAG_LEN);
    const code = OrvelSodium.ratchetDecrypt(sealed, info, plaintext, name, state, packed, box);
    // Has to come before needOk, which would turn this code into an error. No new state is
    // returned, so the caller goes on with the one it has.
    if (code === ORVEL_EVERIFY) return null;
    needOk(code, "ratchetDecrypt", "No receiver chain key");
    return { ...read(), plaintext };
  },

  /** Drops the oldest skipped message keys. */
  ratchetTrim(slot: string, state: Uint8Array, maxSkipped: number): SealedRatchet {
    const { name, sealed, info, read } = newState(slot);
    needOk(
      OrvelSodium.ratchetTrim(sealed, info, name, state, maxSkipped),
      "ratchetTrim",
      "Ratchet: trim failed",
    );
    return read();
  },

  ratchetImport(slot: string, plainState: Uint8Array): SealedRatchet {
    try {
      const { name, sealed, info, read } = newState(slot);
      needOk(
        OrvelSodium.ratchetImport(sealed, info, name, plainState),
        "ratchetImport",
        "Ratchet: import failed",
      );
      return read();
    } finally {
      // Clears the caller's plain state even when the import fails, so a second try needs another
      // copy.
      plainState.fill(0);
    }
  },
};
