/*
 * These tests pin the byte formats of ratchetCodec from two ready-made states and two headers.
 * Each format is checked for its exact bytes, for a round trip and for the input it refuses. The
 * fixtures are shared between tests, so a test that needs a broken value changes a fresh encoding
 * or a spread copy.
 */
import { sha256 } from "@noble/hashes/sha2.js";
import { describe, expect, it } from "vitest";
import { toHex } from "@/utils/encoding";
import {
  decodeRatchetInfo,
  decodeRatchetState,
  encodeRatchetState,
  infoOf,
  packRatchetHeader,
  type RatchetHeader,
  type RatchetState,
  unpackRatchetHeader,
} from "./ratchetCodec";

/**
 * The start value differs from field to field, so two fields of equal length that swap places
 * change the result. For example, bytes(3, 250) is 250, 1, 8, because the sum wraps at 256.
 */
const bytes = (length: number, first: number) =>
  Uint8Array.from({ length }, (_, i) => (first + i * 7) & 255);
const skipped = (count: number) =>
  Array.from({ length: count }, (_, n) => ({ pub: bytes(32, n), n, mk: bytes(32, n + 100) }));

/**
 * Has every optional field and the most skipped keys allowed. Ns is the largest 32-bit value, and
 * 258 is 0x0102, whose low bytes differ, so a wrong byte order shows.
 */
const full: RatchetState = {
  DHs: { publicKey: bytes(32, 1), secretKey: bytes(32, 2) },
  DHr: bytes(32, 3),
  RK: bytes(32, 4),
  PQs: { publicKey: bytes(1184, 5), secretKey: bytes(2400, 6) },
  PQr: bytes(1184, 7),
  pqSendCt: bytes(1088, 8),
  CKs: bytes(32, 9),
  CKr: bytes(32, 10),
  Ns: 4294967295,
  Nr: 258,
  PN: 3,
  skipped: skipped(50),
};
/**
 * Has no optional field, which tests that absent fields come back as absent and not as zero bytes.
 */
const bare: RatchetState = { DHs: full.DHs, RK: full.RK, Ns: 0, Nr: 0, PN: 0, skipped: [] };
const header: RatchetHeader = { ratchetKey: bytes(32, 1), n: 258, pn: 4294967295 };
const pqHeader = { ...header, pqPub: bytes(1184, 2), pqCt: bytes(1088, 3) };

describe("the ratchet's fixed formats", () => {
  it("keep their bytes", () => {
    const digests = [
      encodeRatchetState(full),
      encodeRatchetState(bare),
      packRatchetHeader(header),
      packRatchetHeader(pqHeader),
      infoOf(full),
      infoOf(bare),
    ].map((encoded) => `${encoded.length} ${toHex(sha256(encoded)).slice(0, 32)}`);
    // The lengths match within each pair, since absent fields still take up their space. A digest
    // changes when an offset, a flag bit or the byte order does, and data already written in the
    // old layout would then no longer be read correctly.
    expect(digests).toEqual([
      "9464 c662dbd278661730ea803181df53cfdb",
      "9464 55179878d461c1aa4fcfe1de06f6f5eb",
      "2313 ccf5e18f97c139a23a8f080755a5b777",
      "2313 5b2e82a8d37077bd3390d3f3f07b4872",
      "77 d2d7f6fe2d2c28678281dc0ba904ed1e",
      "77 ea21292fa138203bd53247bf3272799b",
    ]);
  });

  it("give back what was put in", () => {
    for (const state of [full, bare]) {
      expect(decodeRatchetState(encodeRatchetState(state))).toEqual(state);
    }
    for (const each of [header, pqHeader]) {
      expect(unpackRatchetHeader(packRatchetHeader(each))).toEqual(each);
    }
    expect(decodeRatchetInfo(infoOf(full))).toEqual({
      Ns: 4294967295,
      Nr: 258,
      PN: 3,
      hybrid: true,
      hasCKs: true,
      hasCKr: true,
      dhsPublicKey: full.DHs.publicKey,
      dhr: full.DHr,
    });
  });

  // Each case spoils one field of the full state. 4294967296 is one above the limit, and 51 keys
  // are one too many.
  it.each<[string, Partial<RatchetState>]>([
    ["counter out of range", { Ns: 4294967296 }],
    ["counter out of range", { PN: 1.5 }],
    ["too many skipped keys", { skipped: skipped(51) }],
    ["CKr must be 32 bytes", { CKr: bytes(31, 0) }],
    [
      "PQs.secretKey must be 2400 bytes",
      { PQs: { publicKey: bytes(1184, 0), secretKey: bytes(1, 0) } },
    ],
    ["skipped n out of range", { skipped: [{ pub: bytes(32, 0), n: -1, mk: bytes(32, 0) }] }],
  ])("refuse a state: %s", (message, change) => {
    expect(() => encodeRatchetState({ ...full, ...change })).toThrow(`ratchetState: ${message}`);
  });

  it("refuse stored states and headers that are malformed", () => {
    // Offset and value: another version, an unassigned flag bit, a count above 50 and a reserved
    // byte that isn't zero.
    for (const [at, value] of [
      [0, 2],
      [1, 0x40],
      [2, 51],
      [3, 1],
    ] as const) {
      const state = encodeRatchetState(full);
      state[at] = value;
      expect(() => decodeRatchetState(state)).toThrow("ratchetState: malformed state");
    }
    const bad = (change: Partial<RatchetHeader>) => () =>
      packRatchetHeader({ ...pqHeader, ...change });
    expect(bad({ n: -1 })).toThrow("Ratchet: bad header counter");
    expect(bad({ ratchetKey: bytes(33, 0) })).toThrow("Ratchet: bad header ratchet key");
    expect(bad({ pqPub: bytes(1183, 0) })).toThrow("Ratchet: bad header PQ material");
    // One half of the PQ pair without the other is refused as well.
    expect(bad({ pqCt: undefined })).toThrow("Ratchet: bad header PQ material");
    expect(() => unpackRatchetHeader(bytes(2312, 0))).toThrow("Ratchet: bad packed header");
    expect(() => decodeRatchetInfo(bytes(76, 0))).toThrow("ratchetState: bad info");
  });

  it("look at known flags only", () => {
    const packed = packRatchetHeader(pqHeader);
    // Bit 1 has no meaning in a header and is ignored, whereas a state with an unassigned bit is
    // refused.
    packed[0] = 0x03;
    expect(unpackRatchetHeader(packed)).toEqual(pqHeader);
    const info = infoOf(full);
    // Byte 12 holds the info flags. The dhr bytes are still there, but without their flag they
    // aren't reported.
    info[12] = 0;
    expect(decodeRatchetInfo(info)).not.toHaveProperty("dhr");
  });
});
