import { isNumber } from "@/utils/json";
import { bytesOf, type Fields, Refusal, textOf } from "./input";

const NONCE_BYTES = 24;
const KEY_BYTES = 32;

/** What a recipient gets of an envelope. The rest is meant for the relay alone. */
export interface Envelope {
  id: string;
  to: string;
  ciphertext: string;
  nonce: string;
  /** Of sealed envelopes only. */
  epk?: string;
  selfCopy?: true;
  createdAt: number;
  /** The two that a relay adds to a box; it never learns them of a sealed envelope. */
  from?: string;
  senderPublicKeyB64?: string;
}

/** When the relay forgets an envelope that nobody has fetched, epoch ms. */
export const endOf = ({ ephemeralTtl }: Fields, now: number): number =>
  isNumber(ephemeralTtl) ? now + ephemeralTtl : Number.POSITIVE_INFINITY;

export function boxOf(fields: Fields, now: number): Envelope {
  bytesOf(fields, "nonce", NONCE_BYTES);
  bytesOf(fields, "ciphertext");
  return {
    id: textOf(fields, "id", 64),
    to: textOf(fields, "to", 64),
    ciphertext: String(fields.ciphertext),
    nonce: String(fields.nonce),
    createdAt: now,
  };
}

export function sealedOf(fields: Fields, now: number): Envelope {
  if ("from" in fields || "senderPublicKeyB64" in fields) throw new Refusal("sender_named");
  bytesOf(fields, "epk", KEY_BYTES);
  return { ...boxOf(fields, now), epk: String(fields.epk) };
}
