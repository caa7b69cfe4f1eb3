import { isNumber, isRecord, isText } from "@/utils/json";
import type { X3dhInit } from "./ratchet";

/** One ratchet message as it travels; all texts but the numbers are base64. */
export interface RatchetMessage {
  ratchetKeyB64: string;
  n: number;
  pn: number;
  ciphertextB64: string;
  nonceB64: string;
  pqPubB64?: string;
  pqCtB64?: string;
}

/** Lets a recipient who doesn't know the sender yet add it and reach its mailboxes. */
export interface FirstContactBlock {
  /** The sender's X25519 identity key. */
  ik: string;
  /** The onion host of the sender's home relay; null for the official one. */
  relay: string | null;
  /** The sender's mailbox root. */
  root: string;
}

/** Hands the secret of a new signed prekey to the user's other devices. */
export interface DeviceSync {
  type: "spk";
  spkId: number;
  spkSecretB64: string;
}

/** What lies in both outer forms, padded. */
export interface InnerEnvelope {
  v: 2;
  /** The sender's Orvel ID. */
  from: string;
  /**
   * The recipient's X25519 identity key, in sealed envelopes: whoever opens one could seal the same signed
   * words for somebody else. Older apps don't name it.
   */
  toKey?: string;
  /** The message's own, for the envelope may bear another one. */
  id?: string;
  /** Absent only beside `deviceSync`. */
  ratchet?: RatchetMessage;
  x3dh?: X3dhInit;
  selfCopy?: boolean;
  deviceSync?: DeviceSync;
  fc?: FirstContactBlock;
}

export type InnerMessage = InnerEnvelope & { ratchet: RatchetMessage };

type Check = (value: unknown) => boolean;
const textOrNull: Check = (value) => value === null || isText(value);
const numberOrNull: Check = (value) => value === null || isNumber(value);
const optionalText: Check = (value) => value === undefined || isText(value);

const fits = (value: unknown, shape: Record<string, Check>): boolean =>
  isRecord(value) && Object.entries(shape).every(([key, check]) => check(value[key]));

const isRatchetMessage = (value: unknown): value is RatchetMessage =>
  fits(value, {
    ratchetKeyB64: isText,
    n: isNumber,
    pn: isNumber,
    ciphertextB64: isText,
    nonceB64: isText,
    pqPubB64: optionalText,
    pqCtB64: optionalText,
  });

const isX3dhInit = (value: unknown): value is X3dhInit =>
  fits(value, { aliceEKB64: isText, spkId: isNumber, opkId: numberOrNull, pqCtB64: optionalText });

const isFirstContactBlock = (value: unknown): value is FirstContactBlock =>
  fits(value, { ik: isText, relay: textOrNull, root: isText });

const isDeviceSync = (value: unknown): value is DeviceSync =>
  fits(value, { type: (type) => type === "spk", spkId: isNumber, spkSecretB64: isText });

/** Relays take no longer ones, and the recipient keeps them for months. */
const MAX_ID_LENGTH = 64;

/** Null unless it can be read as a message or as a device sync of the user's own devices. */
export function parseInnerEnvelope(record: Record<string, unknown> | null): InnerEnvelope | null {
  if (record?.v !== 2 || !isText(record.from)) return null;
  const { from, toKey, id, ratchet, x3dh, deviceSync, fc } = record;
  const selfCopy = record.selfCopy === true;
  const inner: InnerEnvelope = { v: 2, from, ...(selfCopy && { selfCopy }) };
  if (isText(toKey)) inner.toKey = toKey;
  if (isText(id) && id.length <= MAX_ID_LENGTH) inner.id = id;
  if (selfCopy && isDeviceSync(deviceSync)) inner.deviceSync = deviceSync;
  if (isRatchetMessage(ratchet)) inner.ratchet = ratchet;
  else if (ratchet !== undefined || !inner.deviceSync) return null;
  if (isX3dhInit(x3dh)) inner.x3dh = x3dh;
  else if (x3dh !== undefined) return null;
  if (isFirstContactBlock(fc)) inner.fc = fc;
  return inner;
}

export const carriesMessage = (inner: InnerEnvelope | null): inner is InnerMessage =>
  inner?.ratchet !== undefined;
