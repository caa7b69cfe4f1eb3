/*
 * Turns TURN messages into bytes and back, without any state of its own. A message is a head of 20
 * bytes, then attributes that are padded to four bytes, and perhaps a signature at the end.
 * Building signs when a key is given; parsing checks no signature but notes where it begins, so
 * that the caller can compute it again over the same bytes.
 */
import { createHmac } from "node:crypto";

/** The form of TURN's messages (RFC 8656), as far as calls between phones need it. */

const COOKIE = 0x2112a442;
const HEAD_BYTES = 20;
const SIGNATURE_BYTES = 20;

export const METHOD = {
  binding: 1,
  allocate: 3,
  refresh: 4,
  send: 6,
  data: 7,
  permit: 8,
  bind: 9,
} as const;

/**
 * These bits lie outside the four of METHOD, so the two are joined with `|` and parted with masks:
 * a successful allocate is 0x103.
 */
export const KIND = { request: 0, indication: 0x10, success: 0x100, failure: 0x110 } as const;

export const FIELD = {
  username: 6,
  integrity: 8,
  error: 9,
  channel: 12,
  lifetime: 13,
  peer: 18,
  data: 19,
  realm: 20,
  nonce: 21,
  relayed: 22,
  mapped: 32,
} as const;

export interface Address {
  address: string;
  port: number;
}

export type Attribute = readonly [field: number, value: Buffer];

interface Message {
  method: number;
  kind: number;
  id: Buffer;
  fields: ReadonlyMap<number, Buffer>;
  /** Where the signature begins. */
  signedBytes: number | null;
}

/**
 * Big-endian. A value that doesn't fit into `bytes` throws.
 */
export function numberOf(value: number, bytes: number): Buffer {
  const out = Buffer.alloc(bytes);
  out.writeUIntBE(value, 0, bytes);
  return out;
}

/** Addresses travel XORed with the cookie, so that no router rewrites them on the way. */
export function packAddress({ address, port }: Address): Buffer {
  const out = Buffer.from([0, 1, 0, 0, ...address.split(".").map(Number)]);
  out.writeUInt16BE(port ^ (COOKIE >>> 16), 2);
  out.writeUInt32BE((out.readUInt32BE(4) ^ COOKIE) >>> 0, 4);
  return out;
}

export function readAddress(value: Buffer | undefined): Address | null {
  // Eight bytes are an IPv4 address; a missing value or an IPv6 one gives null.
  if (value?.length !== 8) return null;
  const ip = (value.readUInt32BE(4) ^ COOKIE) >>> 0;
  return {
    address: [24, 16, 8, 0].map((bits) => (ip >>> bits) & 255).join("."),
    port: value.readUInt16BE(2) ^ (COOKIE >>> 16),
  };
}

export function build(
  type: number,
  id: Buffer,
  attributes: readonly Attribute[],
  key?: Buffer,
): Buffer {
  // The length leaves out the padding: a value of 5 bytes says 5 and is followed by 3 zeros, one
  // of 8 by none.
  const parts = attributes.flatMap(([field, value]) => [
    numberOf(field, 2),
    numberOf(value.length, 2),
    value,
    Buffer.alloc(-value.length & 3),
  ]);
  const head = [numberOf(type, 2), numberOf(0, 2), numberOf(COOKIE, 4), id];
  const message = Buffer.concat([...head, ...parts]);
  // The length counts the signature before it is there.
  const extra = key ? 4 + SIGNATURE_BYTES : 0;
  message.writeUInt16BE(message.length - HEAD_BYTES + extra, 2);
  if (!key) return message;
  const signature = createHmac("sha1", key).update(message).digest();
  return Buffer.concat([
    message,
    numberOf(FIELD.integrity, 2),
    numberOf(SIGNATURE_BYTES, 2),
    signature,
  ]);
}

export function parse(message: Buffer): Message | null {
  // The length is checked first, since reading the cookie from a shorter packet would throw.
  if (message.length < HEAD_BYTES || message.readUInt32BE(4) !== COOKIE) return null;
  const fields = new Map<number, Buffer>();
  let signedBytes: number | null = null;
  for (let at = HEAD_BYTES; at + 4 <= message.length; ) {
    const field = message.readUInt16BE(at);
    const length = message.readUInt16BE(at + 2);
    if (field === FIELD.integrity) signedBytes = at;
    // The first of several equal attributes counts. The value is a view into `message`, not a
    // copy, and is shorter than `length` if the packet ends early.
    if (!fields.has(field)) fields.set(field, message.subarray(at + 4, at + 4 + length));
    at += 4 + length + (-length & 3);
  }
  const type = message.readUInt16BE(0);
  return {
    method: type & 0xf,
    kind: type & 0x110,
    id: message.subarray(8, 20),
    fields,
    signedBytes,
  };
}
