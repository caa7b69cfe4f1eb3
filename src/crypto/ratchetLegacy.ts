/*
 * Converts a session stored as plain JSON into a RatchetSession. The key fields are read into byte
 * arrays, checked and encoded in the fixed state format, which the vault then seals. Damaged main
 * fields stop the import with an error that names the field, while damaged skipped keys are left
 * out. The byte arrays made on the way are wiped whether or not the encoding succeeds.
 */
import { tryFromB64 } from "@/utils/encoding";
import { isNumber, isText } from "@/utils/json";
import type { RatchetSession, X3dhInit } from "./ratchet";
import {
  encodeRatchetState,
  isU32,
  MAX_SKIPPED,
  MLKEM_CT,
  MLKEM_PUB,
  MLKEM_SEC,
  type RatchetState,
  type SkippedKey,
} from "./ratchetCodec";
import { vault } from "./vault";

/** Sessions from before the vault: the plain state as JSON. They are sealed when they are read. */

const KEY_LEN = 32;

type Fields = Record<string, unknown>;
/**
 * Anything that isn't an object counts as one without fields. A stored null therefore fails later
 * with "bad DHs.publicKey" and not with a TypeError.
 */
const fieldsOf = (value: unknown): Fields =>
  typeof value === "object" && value !== null ? (value as Fields) : {};

export function importLegacySession(stored: unknown, slot: string): RatchetSession {
  const session = fieldsOf(stored);
  const plainState = encodeLegacyState(session);
  const { sealed, info } = vault.ratchetImport(slot, plainState);
  return {
    slot,
    sealed,
    info,
    ...(session.x3dhInit != null && { x3dhInit: session.x3dhInit as X3dhInit }),
    ...(isNumber(session.createdAtMs) && { createdAtMs: session.createdAtMs }),
  };
}

function encodeLegacyState(session: Fields): Uint8Array {
  /** Everything that was read, to be wiped. */
  const read: Uint8Array[] = [];
  // Notes the array before its length is checked, so values that are then refused get wiped too.
  const bytes = (value: unknown): Uint8Array | null => {
    const found = bytesOf(value);
    if (found) read.push(found);
    return found;
  };
  const required = (name: string, value: unknown, length = KEY_LEN): Uint8Array => {
    const found = bytes(value);
    // An unreadable value is null here and its length undefined, so this one test covers both
    // wrong form and wrong size.
    if (found?.length !== length) throw new Error(`ratchetSerde: legacy session: bad ${name}`);
    return found;
  };
  // Null and undefined both mean absent. A value that is present but bad still throws.
  const optional = (name: string, value: unknown, length = KEY_LEN): Uint8Array | undefined =>
    value == null ? undefined : required(name, value, length);
  const counter = (name: "Ns" | "Nr" | "PN"): number => {
    const value = session[name];
    if (!isU32(value)) throw new Error(`ratchetSerde: legacy session: bad ${name}`);
    return value;
  };

  try {
    // Must be cut down first, because encodeRatchetState throws above MAX_SKIPPED.
    const skipped = newest(skippedKeysOf(session.MKSKIPPED, bytes));
    const DHs = fieldsOf(session.DHs);
    const PQs = session.PQs == null ? null : fieldsOf(session.PQs);
    // The first field that is wrong gives the error, so the order counts.
    const state: RatchetState = {
      DHs: {
        publicKey: required("DHs.publicKey", DHs.publicKey),
        secretKey: required("DHs.secretKey", DHs.secretKey),
      },
      DHr: optional("DHr", session.DHr),
      RK: required("RK", session.RK),
      PQs: PQs
        ? {
            publicKey: required("PQs.publicKey", PQs.publicKey, MLKEM_PUB),
            secretKey: required("PQs.secretKey", PQs.secretKey, MLKEM_SEC),
          }
        : undefined,
      PQr: optional("PQr", session.PQr, MLKEM_PUB),
      pqSendCt: optional("pqSendCt", session.pqSendCt, MLKEM_CT),
      CKs: optional("CKs", session.CKs),
      CKr: optional("CKr", session.CKr),
      Ns: counter("Ns"),
      Nr: counter("Nr"),
      PN: counter("PN"),
      skipped,
    };
    return encodeRatchetState(state);
  } finally {
    // Runs after the state has been encoded. The encoder copies the values into its own buffer, so
    // the returned bytes stay whole.
    for (const value of read) value.fill(0);
  }
}

const isByte = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 255;

/** Bytes were stored as a list, as a Node buffer or as an object with the indexes for keys. */
function bytesOf(value: unknown): Uint8Array | null {
  // One element that isn't a byte spoils the whole list. An empty list gives an empty array, which
  // the callers' length checks refuse.
  if (Array.isArray(value)) return value.every(isByte) ? Uint8Array.from(value) : null;
  if (typeof value !== "object" || value === null) return null;
  if ("type" in value && value.type === "Buffer") {
    return "data" in value && Array.isArray(value.data) ? bytesOf(value.data) : null;
  }
  // Sorted as numbers, since as text "10" would come before "2". Gaps aren't filled: indexes 0 and
  // 2 give two bytes.
  const entries = Object.entries(value).sort(([a], [b]) => Number(a) - Number(b));
  return entries.every(([index, byte]) => /^\d+$/.test(index) && isByte(byte))
    ? Uint8Array.from(entries, ([, byte]) => byte)
    : null;
}

/** Unreadable entries are passed over: they cost one late message each, not the session. */
function skippedKeysOf(
  stored: unknown,
  bytes: (value: unknown) => Uint8Array | null,
): SkippedKey[] {
  // If a name occurs twice, the later readable value replaces the earlier one.
  const messageKeys = new Map<string, Uint8Array>();
  for (const entry of Array.isArray(stored) ? stored : []) {
    if (!Array.isArray(entry) || entry.length !== 2 || !isText(entry[0])) continue;
    const messageKey = bytes(entry[1]);
    if (messageKey) messageKeys.set(entry[0], messageKey);
  }
  return [...messageKeys].flatMap(([name, mk]) => {
    // The greedy first group splits at the last colon: "abc:12" gives "abc" and "12". A name of
    // another form leaves pubB64 undefined, and the entry is dropped.
    const [, pubB64, number] = /^(.*):(\d+)$/.exec(name) ?? [];
    if (pubB64 === undefined || !isU32(Number(number)) || mk.length !== KEY_LEN) return [];
    const pub = tryFromB64(pubB64, KEY_LEN);
    return pub ? [{ pub, n: Number(number), mk }] : [];
  });
}

/** The highest message numbers, in the order they had. */
function newest(keys: SkippedKey[]): SkippedKey[] {
  // Sorts a copy, as the original order is needed below. Of 52 keys the two with the lowest n are
  // dropped; with 50 or fewer the slice is empty and all stay.
  const byNumber = [...keys].sort((a, b) => a.n - b.n);
  const dropped = new Set(byNumber.slice(0, Math.max(0, keys.length - MAX_SKIPPED)));
  return keys.filter((key) => !dropped.has(key));
}
