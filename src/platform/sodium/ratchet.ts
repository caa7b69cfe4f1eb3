/*
 * Runs the ratchet's operations on states that stay sealed between calls. Each one hands its work
 * to `step`, which provides an empty plain state; the work starts a new state in it or fills it
 * from a sealed one, and changes it in place. `step` then seals the result for the slot and writes
 * its summary. Whatever is refused on the way is thrown as a `RatchetRefusal` and comes out as its
 * code.
 */
import {
  isRatchetState,
  MLKEM_PUB,
  MLKEM_SEC,
  RATCHET_HEADER_LEN,
  RATCHET_INFO_LEN,
  RATCHET_STATE_LEN,
} from "@/crypto/ratchetCodec";
import { fromUtf8 } from "@/utils/encoding";
import { secretOf } from "./keyMemory";
import { dhPairOf, moveSecret, pqPairOf } from "./ratchetKeys";
import { RatchetRefusal } from "./ratchetRefusal";
import { trimSkipped, writeInfo } from "./ratchetState";
import { decrypt, encrypt, startAlice, startBob } from "./ratchetSteps";
import { isUnlocked, openForSlot, SEAL_OVERHEAD, sealForSlot } from "./sealing";
import {
  ORVEL_EBADLEN,
  ORVEL_ENOKEY,
  ORVEL_ERATCHET_STATE,
  ORVEL_OK,
  type SodiumRatchet,
} from "./types";

/** Beside the types of the vault's keys, so that a state never loads as a key. */
const RATCHET_STATE_TYPE = 16;
const KEY_LEN = 32;
/** A box is longer than its message by its nonce and tag. */
const BOX_OVERHEAD = 24 + 16;

export const ratchetOperations: SodiumRatchet = {
  ratchetInitAlice: (sealedOut, infoOut, slot, rootKey, theirKey, theirPqKey) =>
    step(sealedOut, infoOut, slot, (state) => {
      requireLength(rootKey, KEY_LEN);
      requireLength(theirKey, KEY_LEN);
      // An empty key means a start without the post-quantum part; any other wrong length is
      // refused.
      if (theirPqKey.length > 0) requireLength(theirPqKey, MLKEM_PUB);
      startAlice(state, rootKey, theirKey, theirPqKey.length > 0 ? theirPqKey : null);
    }),

  ratchetInitBob: (sealedOut, infoOut, slot, rootKey, spkHandle, pqSpkHandle) =>
    step(sealedOut, infoOut, slot, (state, name) => {
      requireLength(rootKey, KEY_LEN);
      const spk = dhPairOf(heldIn(name, spkHandle, KEY_LEN));
      const pqSpk = pqSpkHandle.length > 0 ? pqPairOf(heldIn(name, pqSpkHandle, MLKEM_SEC)) : null;
      startBob(state, rootKey, spk, pqSpk);
    }),

  ratchetEncrypt: (sealedOut, infoOut, headerOut, boxOut, slot, sealed, message) =>
    step(sealedOut, infoOut, slot, (state, name) => {
      requireLength(headerOut, RATCHET_HEADER_LEN);
      // Sizes are checked before the state is opened. A message of 100 bytes needs a box of 140.
      requireLength(boxOut, message.length + BOX_OVERHEAD);
      openState(state, name, sealed);
      boxOut.set(encrypt(state, headerOut, message));
    }),

  ratchetDecrypt: (sealedOut, infoOut, messageOut, slot, sealed, header, box) =>
    step(sealedOut, infoOut, slot, (state, name) => {
      requireLength(header, RATCHET_HEADER_LEN);
      // The caller sizes `messageOut` as the box less 40 bytes, so a box shorter than that fits no
      // buffer and is refused.
      requireLength(box, messageOut.length + BOX_OVERHEAD);
      openState(state, name, sealed);
      moveSecret(messageOut, decrypt(state, header, box));
    }),

  ratchetTrim: (sealedOut, infoOut, slot, sealed, maxSkipped) =>
    step(sealedOut, infoOut, slot, (state, name) => {
      openState(state, name, sealed);
      // A negative limit counts as zero.
      trimSkipped(state, Math.max(0, maxSkipped));
    }),

  ratchetImport: (sealedOut, infoOut, slot, plainState) =>
    step(sealedOut, infoOut, slot, (state) => {
      requireLength(plainState, RATCHET_STATE_LEN);
      // Plain bytes have no seal that vouches for them, so their form is checked before they are
      // taken over.
      if (!isRatchetState(plainState)) throw new RatchetRefusal(ORVEL_ERATCHET_STATE);
      state.set(plainState);
    }),
};

/**
 * Seals and sums up the state that `work` leaves. It works on a plain copy, which is wiped whatever
 * happens: a refused step changes nothing.
 */
function step(
  sealedOut: Uint8Array,
  infoOut: Uint8Array,
  slot: Uint8Array,
  work: (state: Uint8Array, slot: string) => void,
): number {
  const name = fromUtf8(slot);
  const state = new Uint8Array(RATCHET_STATE_LEN);
  try {
    if (!isUnlocked(name)) return ORVEL_ENOKEY;
    // The sealed form carries the slot's name, so its size grows with the name's length in bytes,
    // not in characters.
    requireLength(sealedOut, SEAL_OVERHEAD + slot.length + RATCHET_STATE_LEN);
    requireLength(infoOut, RATCHET_INFO_LEN);
    work(state, name);
    // Comes after `work` has returned: if that throws, `sealedOut` and `infoOut` are still
    // untouched.
    sealedOut.set(sealForSlot(name, RATCHET_STATE_TYPE, state));
    writeInfo(infoOut, state);
    return ORVEL_OK;
  } catch (error) {
    // Only refusals have a code. Other errors go on to the caller, after the state is wiped.
    if (error instanceof RatchetRefusal) return error.code;
    throw error;
  } finally {
    state.fill(0);
  }
}

function openState(state: Uint8Array, slot: string, sealed: Uint8Array): void {
  const opened = openForSlot(slot, RATCHET_STATE_TYPE, sealed);
  // A state that doesn't open and one that opens to malformed content get the same code.
  if (!opened || !isRatchetState(opened)) throw new RatchetRefusal(ORVEL_ERATCHET_STATE);
  moveSecret(state, opened);
}

/**
 * Gives the held secret itself, not a copy, so callers may read it but must not wipe or change it.
 */
function heldIn(slot: string, handle: Uint8Array, length: number): Uint8Array {
  const key = secretOf(handle);
  // An unknown or released handle gives null, whose slot equals no name. It is refused just like a
  // key of another slot.
  if (key?.slot !== slot) throw new RatchetRefusal(ORVEL_ENOKEY);
  requireLength(key.secret, length);
  return key.secret;
}

function requireLength(bytes: Uint8Array, length: number): void {
  if (bytes.length !== length) throw new RatchetRefusal(ORVEL_EBADLEN);
}
