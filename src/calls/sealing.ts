import { nacl } from "@/crypto/primitives";
import {
  openEnvelope,
  type SealedEnvelope,
  type SigningKeyResolver,
  sealEnvelope,
} from "@/crypto/sealedSender";
import type { VaultKey } from "@/crypto/vault";
import { fromUtf8, toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { isText, parseRecord } from "@/utils/json";

/**
 * What two phones tell each other to begin a call. The invite is sealed for the callee and signed by
 * the caller; it brings a key for everything that follows in this call.
 */

const CALL_SESSION_VERSION = 1;
const KEY_BYTES = 32;

export interface SealedText {
  ciphertext: string;
  nonce: string;
}

export interface OpenedInvite {
  from: string;
  offer: string;
  callKey: Uint8Array;
  ts: number;
}

export const newCallKey = (): Uint8Array => nacl.randomBytes(KEY_BYTES);

interface Invite {
  recipientPublicKey: Uint8Array;
  from: string;
  signingKey: VaultKey;
  offer: string;
  ts: number;
  callKey?: Uint8Array;
}

export function sealCallInvite(invite: Invite): { wire: SealedEnvelope; callKey: Uint8Array } {
  const { recipientPublicKey, from, signingKey, offer, ts } = invite;
  const callKey = invite.callKey?.length === KEY_BYTES ? invite.callKey : newCallKey();
  const toKey = toB64(recipientPublicKey);
  const payload = JSON.stringify({ v: CALL_SESSION_VERSION, offer, k: toB64(callKey), toKey });
  return { wire: sealEnvelope(recipientPublicKey, from, signingKey, payload, ts), callKey };
}

/**
 * Null for whatever the invite is to blame for; a locked vault is an error. `namesCallee`: an older app's
 * doesn't, and may have been sealed for somebody who has passed it on.
 */
export function openCallInvite(
  sealed: SealedEnvelope,
  ownSecretKey: VaultKey,
  signingKeyOf: SigningKeyResolver,
  now: number,
): (OpenedInvite & { namesCallee: boolean }) | null {
  const opened = openEnvelope(sealed, ownSecretKey, signingKeyOf, now);
  const { v, offer, k, toKey } = parseRecord(opened?.payload) ?? {};
  const callKey = tryFromB64(k, KEY_BYTES);
  if (!opened || v !== CALL_SESSION_VERSION || !isText(offer) || !offer || !callKey) return null;
  const namesCallee = toKey !== undefined;
  if (namesCallee && toKey !== toB64(ownSecretKey.publicKey)) return null;
  return { from: opened.from, offer, callKey, ts: opened.ts, namesCallee };
}

export function sealWithCallKey(callKey: Uint8Array, text: string): SealedText {
  const nonce = nacl.randomBytes(nacl.secretbox.nonceLength);
  const ciphertext = nacl.secretbox(utf8(text), nonce, callKey);
  return { ciphertext: toB64(ciphertext), nonce: toB64(nonce) };
}

export function openWithCallKey(
  callKey: Uint8Array,
  { ciphertext, nonce }: SealedText,
): string | null {
  const box = tryFromB64(ciphertext);
  const boxNonce = tryFromB64(nonce, nacl.secretbox.nonceLength);
  if (!box || !boxNonce) return null;
  try {
    const text = nacl.secretbox.open(box, boxNonce, callKey);
    return text && fromUtf8(text);
  } catch {
    return null;
  }
}
