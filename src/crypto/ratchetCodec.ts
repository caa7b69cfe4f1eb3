/** The three fixed-size formats that cross the border to the ratchet: state, header and info. */

export const RATCHET_STATE_VERSION = 1;
/**
 * The state reserves room for this many entries, so the number is part of the format: 6064 + 50 *
 * 68 = 9464. A change here moves RATCHET_STATE_LEN too, and the count must fit in one byte.
 */
export const MAX_SKIPPED = 50;
export const MLKEM_PUB = 1184;
export const MLKEM_SEC = 2400;
export const MLKEM_CT = 1088;

/**
 * Each bit says that an optional field of the state is present. The offsets don't depend on it: an
 * absent field leaves its range zero.
 */
export const F_DHR = 1;
export const F_CKS = 2;
export const F_CKR = 4;
export const F_PQS = 8;
export const F_PQR = 16;
export const F_PQCT = 32;
/**
 * The two bits that the six flags above leave over: together those make 0x3f.
 */
const F_UNKNOWN = 0xc0;

export const RATCHET_STATE_LEN = 9464;
/**
 * The last field ends here: 1225 + 1088 = 2313. A header without PQ material has the same length.
 */
export const RATCHET_HEADER_LEN = 2313;
export const RATCHET_INFO_LEN = 77;

const KEY_LEN = 32;
const U32_MAX = 0xffffffff;

/** Where the fields lie. The ratchet itself works on these bytes in place. */
export const STATE_AT = {
  version: 0,
  flags: 1,
  skippedCount: 2,
  reserved: 3,
  Ns: 4,
  Nr: 8,
  PN: 12,
  RK: 16,
  DHsPublic: 48,
  DHsSecret: 80,
  DHr: 112,
  CKs: 144,
  CKr: 176,
  PQsPublic: 208,
  PQsSecret: 1392,
  PQr: 3792,
  pqSendCt: 4976,
  skipped: 6064,
} as const;
/**
 * Offsets within one entry: 32 + 4 + 32 bytes make the 68 of SKIPPED_LEN.
 */
export const SKIPPED_AT = { pub: 0, n: 32, mk: 36 } as const;
export const SKIPPED_LEN = 68;

export const H_PQ = 1;
/**
 * The counters lie at odd offsets, where a Uint32Array can't be placed, so they are read and
 * written through a DataView.
 */
export const HEADER_AT = { flags: 0, n: 1, pn: 5, ratchetKey: 9, pqPub: 41, pqCt: 1225 } as const;

export const I_HYBRID = 1;
export const I_CKS = 2;
export const I_CKR = 4;
export const I_DHR = 8;
export const INFO_AT = { Ns: 0, Nr: 4, PN: 8, flags: 12, dhsPublicKey: 13, dhr: 45 } as const;

export interface RatchetKeyPair {
  publicKey: Uint8Array;
  secretKey: Uint8Array;
}

export interface SkippedKey {
  pub: Uint8Array;
  n: number;
  mk: Uint8Array;
}

/** The fields carry the names of the published Double Ratchet. */
export interface RatchetState {
  DHs: RatchetKeyPair;
  DHr?: Uint8Array;
  RK: Uint8Array;
  PQs?: RatchetKeyPair;
  PQr?: Uint8Array;
  pqSendCt?: Uint8Array;
  CKs?: Uint8Array;
  CKr?: Uint8Array;
  Ns: number;
  Nr: number;
  PN: number;
  skipped: SkippedKey[];
}

export interface RatchetHeader {
  ratchetKey: Uint8Array;
  n: number;
  pn: number;
  pqPub?: Uint8Array;
  pqCt?: Uint8Array;
}

export interface RatchetInfo {
  Ns: number;
  Nr: number;
  PN: number;
  /**
   * Follows from PQs alone; PQr and pqSendCt don't affect it.
   */
  hybrid: boolean;
  hasCKs: boolean;
  hasCKr: boolean;
  dhsPublicKey: Uint8Array;
  dhr?: Uint8Array;
}

/**
 * Number.isInteger doesn't convert, so "5", NaN and 1.5 are refused along with negative numbers.
 */
export const isU32 = (value: unknown): value is number =>
  Number.isInteger(value) && (value as number) >= 0 && (value as number) <= U32_MAX;

/**
 * The array may be a window on a larger buffer. Without its byteOffset the view would start at the
 * wrong byte.
 */
const viewOf = (bytes: Uint8Array) =>
  new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
/**
 * Little-endian, as in writeU32: 258 is stored as 02 01 00 00.
 */
export const readU32 = (bytes: Uint8Array, at: number): number => viewOf(bytes).getUint32(at, true);
/**
 * Checks no range: setUint32 wraps, so 4294967296 would be stored as 0. Callers check with isU32
 * first.
 */
export const writeU32 = (bytes: Uint8Array, at: number, value: number): void =>
  viewOf(bytes).setUint32(at, value, true);

/**
 * Writes each field at its fixed offset in a new zeroed buffer. The result holds the secret keys
 * in the clear, and the caller owns it. decodeRatchetState is the inverse.
 */
export function encodeRatchetState(state: RatchetState): Uint8Array {
  const { DHs, DHr, RK, PQs, PQr, pqSendCt, CKs, CKr, Ns, Nr, PN, skipped } = state;
  if (![Ns, Nr, PN].every(isU32)) throw new Error("ratchetState: counter out of range");
  if (skipped.length > MAX_SKIPPED) throw new Error("ratchetState: too many skipped keys");

  const out = new Uint8Array(RATCHET_STATE_LEN);
  // Insists on the exact length: a longer value would run into the next field, and a shorter one
  // would pass as a key padded with zeros.
  const put = (field: string, value: Uint8Array, at: number, length = KEY_LEN) => {
    if (value.length !== length) {
      throw new Error(`ratchetState: ${field} must be ${length} bytes`);
    }
    out.set(value, at);
  };
  try {
    out[STATE_AT.version] = RATCHET_STATE_VERSION;
    // Presence decides, not content. An empty array counts as present and then fails the length
    // check in put.
    out[STATE_AT.flags] =
      (DHr ? F_DHR : 0) |
      (CKs ? F_CKS : 0) |
      (CKr ? F_CKR : 0) |
      (PQs ? F_PQS : 0) |
      (PQr ? F_PQR : 0) |
      (pqSendCt ? F_PQCT : 0);
    out[STATE_AT.skippedCount] = skipped.length;
    writeU32(out, STATE_AT.Ns, Ns);
    writeU32(out, STATE_AT.Nr, Nr);
    writeU32(out, STATE_AT.PN, PN);

    put("RK", RK, STATE_AT.RK);
    put("DHs.publicKey", DHs.publicKey, STATE_AT.DHsPublic);
    put("DHs.secretKey", DHs.secretKey, STATE_AT.DHsSecret);
    if (DHr) put("DHr", DHr, STATE_AT.DHr);
    if (CKs) put("CKs", CKs, STATE_AT.CKs);
    if (CKr) put("CKr", CKr, STATE_AT.CKr);
    if (PQs) {
      put("PQs.publicKey", PQs.publicKey, STATE_AT.PQsPublic, MLKEM_PUB);
      put("PQs.secretKey", PQs.secretKey, STATE_AT.PQsSecret, MLKEM_SEC);
    }
    if (PQr) put("PQr", PQr, STATE_AT.PQr, MLKEM_PUB);
    if (pqSendCt) put("pqSendCt", pqSendCt, STATE_AT.pqSendCt, MLKEM_CT);

    skipped.forEach(({ pub, n, mk }, i) => {
      // The last possible entry, i = 49, starts at 6064 + 49 * 68 = 9396 and ends exactly at 9464.
      const at = STATE_AT.skipped + i * SKIPPED_LEN;
      if (!isU32(n)) throw new Error("ratchetState: skipped n out of range");
      put("skipped.pub", pub, at + SKIPPED_AT.pub);
      writeU32(out, at + SKIPPED_AT.n, n);
      put("skipped.mk", mk, at + SKIPPED_AT.mk);
    });
    return out;
  } catch (error) {
    // Secret keys may already have been copied when a later field fails, so the half-filled buffer
    // is wiped before the error goes on.
    out.fill(0);
    throw error;
  }
}

/**
 * Checks the form only, not whether the keys or counters make sense. The length comes first, so
 * the later bytes are known to exist.
 */
export const isRatchetState = (bytes: Uint8Array): boolean =>
  bytes.length === RATCHET_STATE_LEN &&
  bytes[STATE_AT.version] === RATCHET_STATE_VERSION &&
  ((bytes[STATE_AT.flags] ?? 0) & F_UNKNOWN) === 0 &&
  (bytes[STATE_AT.skippedCount] ?? 0) <= MAX_SKIPPED &&
  bytes[STATE_AT.reserved] === 0;

/**
 * The fields are copies, so wiping the input leaves them intact, and they need wiping of their
 * own. Where a flag is clear, the spread of 0 adds nothing and the property is missing altogether.
 */
export function decodeRatchetState(bytes: Uint8Array): RatchetState {
  if (!isRatchetState(bytes)) throw new Error("ratchetState: malformed state");
  const flags = bytes[STATE_AT.flags] ?? 0;
  const take = (at: number, length = KEY_LEN) => bytes.slice(at, at + length);
  return {
    DHs: { publicKey: take(STATE_AT.DHsPublic), secretKey: take(STATE_AT.DHsSecret) },
    ...(flags & F_DHR && { DHr: take(STATE_AT.DHr) }),
    RK: take(STATE_AT.RK),
    ...(flags & F_PQS && {
      PQs: {
        publicKey: take(STATE_AT.PQsPublic, MLKEM_PUB),
        secretKey: take(STATE_AT.PQsSecret, MLKEM_SEC),
      },
    }),
    ...(flags & F_PQR && { PQr: take(STATE_AT.PQr, MLKEM_PUB) }),
    ...(flags & F_PQCT && { pqSendCt: take(STATE_AT.pqSendCt, MLKEM_CT) }),
    ...(flags & F_CKS && { CKs: take(STATE_AT.CKs) }),
    ...(flags & F_CKR && { CKr: take(STATE_AT.CKr) }),
    Ns: readU32(bytes, STATE_AT.Ns),
    Nr: readU32(bytes, STATE_AT.Nr),
    PN: readU32(bytes, STATE_AT.PN),
    skipped: Array.from({ length: bytes[STATE_AT.skippedCount] ?? 0 }, (_, i) => {
      // Only the entries within skippedCount are read; what lies behind them is ignored.
      const at = STATE_AT.skipped + i * SKIPPED_LEN;
      return {
        pub: take(at + SKIPPED_AT.pub),
        n: readU32(bytes, at + SKIPPED_AT.n),
        mk: take(at + SKIPPED_AT.mk),
      };
    }),
  };
}

/**
 * Leaves the flags and the PQ range zero when there is no PQ material, so the length tells nothing
 * about it.
 */
export function packRatchetHeader({ ratchetKey, n, pn, pqPub, pqCt }: RatchetHeader): Uint8Array {
  if (!isU32(n) || !isU32(pn)) throw new Error("Ratchet: bad header counter");
  if (ratchetKey.length !== KEY_LEN) throw new Error("Ratchet: bad header ratchet key");

  const out = new Uint8Array(RATCHET_HEADER_LEN);
  writeU32(out, HEADER_AT.n, n);
  writeU32(out, HEADER_AT.pn, pn);
  out.set(ratchetKey, HEADER_AT.ratchetKey);
  if (pqPub || pqCt) {
    // If either part is given, both must be, at full length. A missing one has the length
    // undefined and fails here too.
    if (pqPub?.length !== MLKEM_PUB || pqCt?.length !== MLKEM_CT) {
      throw new Error("Ratchet: bad header PQ material");
    }
    out[HEADER_AT.flags] = H_PQ;
    out.set(pqPub, HEADER_AT.pqPub);
    out.set(pqCt, HEADER_AT.pqCt);
  }
  return out;
}

/**
 * Checks the length alone. Any 2313 bytes give a header, so its contents are still unproven at
 * this point.
 */
export function unpackRatchetHeader(bytes: Uint8Array): RatchetHeader {
  if (bytes.length !== RATCHET_HEADER_LEN) throw new Error("Ratchet: bad packed header");
  const take = (at: number, length: number) => bytes.slice(at, at + length);
  return {
    ratchetKey: take(HEADER_AT.ratchetKey, KEY_LEN),
    n: readU32(bytes, HEADER_AT.n),
    pn: readU32(bytes, HEADER_AT.pn),
    ...((bytes[HEADER_AT.flags] ?? 0) & H_PQ && {
      pqPub: take(HEADER_AT.pqPub, MLKEM_PUB),
      pqCt: take(HEADER_AT.pqCt, MLKEM_CT),
    }),
  };
}

/**
 * Takes no secret key from the state, so the result can be kept in the clear. It doesn't check the
 * counters or key lengths and relies on a state that is already valid.
 */
export function infoOf({ DHs, DHr, PQs, CKs, CKr, Ns, Nr, PN }: RatchetState): Uint8Array {
  const out = new Uint8Array(RATCHET_INFO_LEN);
  writeU32(out, INFO_AT.Ns, Ns);
  writeU32(out, INFO_AT.Nr, Nr);
  writeU32(out, INFO_AT.PN, PN);
  out[INFO_AT.flags] =
    (PQs ? I_HYBRID : 0) | (CKs ? I_CKS : 0) | (CKr ? I_CKR : 0) | (DHr ? I_DHR : 0);
  out.set(DHs.publicKey, INFO_AT.dhsPublicKey);
  if (DHr) out.set(DHr, INFO_AT.dhr);
  return out;
}

/**
 * Without the length check, a short input would give a cut-off dhr, as that slice runs from 45 to
 * the end.
 */
export function decodeRatchetInfo(bytes: Uint8Array): RatchetInfo {
  if (bytes.length !== RATCHET_INFO_LEN) throw new Error("ratchetState: bad info");
  const flags = bytes[INFO_AT.flags] ?? 0;
  return {
    Ns: readU32(bytes, INFO_AT.Ns),
    Nr: readU32(bytes, INFO_AT.Nr),
    PN: readU32(bytes, INFO_AT.PN),
    hybrid: (flags & I_HYBRID) !== 0,
    hasCKs: (flags & I_CKS) !== 0,
    hasCKr: (flags & I_CKR) !== 0,
    dhsPublicKey: bytes.slice(INFO_AT.dhsPublicKey, INFO_AT.dhr),
    ...(flags & I_DHR && { dhr: bytes.slice(INFO_AT.dhr) }),
  };
}
