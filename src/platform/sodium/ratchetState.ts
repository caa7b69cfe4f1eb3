/*
 * Gives named access to a ratchet state, one flat byte array laid out by the codec's offsets.
 * Fields, flags and counters are read and written in place, so a view changes with the state and
 * must be copied to outlast a step. The skipped message keys form a packed list, oldest first,
 * with its length in one byte; adding, dropping and trimming leave no gaps in it.
 */
import {
  F_CKR,
  F_CKS,
  F_DHR,
  F_PQS,
  I_CKR,
  I_CKS,
  I_DHR,
  I_HYBRID,
  INFO_AT,
  MAX_SKIPPED,
  MLKEM_CT,
  MLKEM_PUB,
  MLKEM_SEC,
  readU32,
  SKIPPED_AT,
  SKIPPED_LEN,
  STATE_AT,
  writeU32,
} from "@/crypto/ratchetCodec";
import { equalBytes } from "@/utils/encoding";

const KEY_LEN = 32;

const FIELD_LEN = {
  RK: KEY_LEN,
  DHsPublic: KEY_LEN,
  DHsSecret: KEY_LEN,
  DHr: KEY_LEN,
  CKs: KEY_LEN,
  CKr: KEY_LEN,
  PQsPublic: MLKEM_PUB,
  PQsSecret: MLKEM_SEC,
  PQr: MLKEM_PUB,
  pqSendCt: MLKEM_CT,
} as const;

/** A view, not a copy: the state is worked on where it lies. */
export const field = (state: Uint8Array, name: keyof typeof FIELD_LEN): Uint8Array =>
  state.subarray(STATE_AT[name], STATE_AT[name] + FIELD_LEN[name]);

/**
 * True only when all the given flags are set: F_PQS | F_PQCT asks for both.
 */
export const has = (state: Uint8Array, flags: number): boolean =>
  ((state[STATE_AT.flags] ?? 0) & flags) === flags;

export function mark(state: Uint8Array, flags: number): void {
  state[STATE_AT.flags] = (state[STATE_AT.flags] ?? 0) | flags;
}

export const counter = (state: Uint8Array, name: "Ns" | "Nr" | "PN"): number =>
  readU32(state, STATE_AT[name]);
export const setCounter = (state: Uint8Array, name: "Ns" | "Nr" | "PN", value: number): void =>
  writeU32(state, STATE_AT[name], value);

const skippedCount = (state: Uint8Array): number => state[STATE_AT.skippedCount] ?? 0;
const skippedAt = (index: number): number => STATE_AT.skipped + index * SKIPPED_LEN;

/** Index of the message's stored key, or -1. */
export function findSkipped(state: Uint8Array, pub: Uint8Array, n: number): number {
  for (let i = 0; i < skippedCount(state); i++) {
    const at = skippedAt(i);
    // Message numbers start at 0 again in each chain, so the ratchet key has to match as well. It
    // is read from the entry's start, which requires SKIPPED_AT.pub to be 0.
    if (
      readU32(state, at + SKIPPED_AT.n) === n &&
      equalBytes(state.subarray(at, at + KEY_LEN), pub)
    ) {
      return i;
    }
  }
  return -1;
}

export const skippedKey = (state: Uint8Array, index: number): Uint8Array =>
  state.subarray(skippedAt(index) + SKIPPED_AT.mk, skippedAt(index + 1));

/**
 * Closes the gap and zeroes the places that fall free, so no key lingers behind the list. With 5
 * entries, index 1 and count 2, entries 3 and 4 move to 1 and 2, places 3 and 4 are cleared, and 3
 * entries remain.
 */
export function dropSkipped(state: Uint8Array, index: number, count = 1): void {
  const end = skippedAt(skippedCount(state));
  state.copyWithin(skippedAt(index), skippedAt(index + count), end);
  state.fill(0, end - count * SKIPPED_LEN, end);
  state[STATE_AT.skippedCount] = skippedCount(state) - count;
}

/** Keeps the newest `limit` keys; entries lie in order of age. */
export function trimSkipped(state: Uint8Array, limit: number): void {
  const surplus = skippedCount(state) - limit;
  if (surplus > 0) dropSkipped(state, 0, surplus);
}

/** The oldest key makes room when all places are taken. */
export function addSkipped(
  state: Uint8Array,
  pub: Uint8Array,
  n: number,
  messageKey: Uint8Array,
): void {
  // Trimming to one below the maximum leaves a free place at the end, so the count can't pass
  // MAX_SKIPPED.
  trimSkipped(state, MAX_SKIPPED - 1);
  const count = skippedCount(state);
  state.set(pub, skippedAt(count) + SKIPPED_AT.pub);
  writeU32(state, skippedAt(count) + SKIPPED_AT.n, n);
  state.set(messageKey, skippedAt(count) + SKIPPED_AT.mk);
  state[STATE_AT.skippedCount] = count + 1;
}

export function writeInfo(out: Uint8Array, state: Uint8Array): void {
  // Copies the whole span from Ns up to RK at once, so the info must keep the state's order there.
  out.set(state.subarray(STATE_AT.Ns, STATE_AT.RK), INFO_AT.Ns);
  out[INFO_AT.flags] =
    (has(state, F_PQS) ? I_HYBRID : 0) |
    (has(state, F_CKS) ? I_CKS : 0) |
    (has(state, F_CKR) ? I_CKR : 0) |
    (has(state, F_DHR) ? I_DHR : 0);
  out.set(field(state, "DHsPublic"), INFO_AT.dhsPublicKey);
  out.set(field(state, "DHr"), INFO_AT.dhr);
}
