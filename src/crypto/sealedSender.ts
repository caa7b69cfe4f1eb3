import { fromB64, fromUtf8, toB64, utf8 } from "@/utils/encoding";
import { isNumber, isText, parseRecord } from "@/utils/json";
import { openForeignBox } from "./foreignBox";
import { nacl, verifyDetached } from "./primitives";
import { type VaultKey, vault } from "./vault";

/**
 * An envelope that hides its sender from the relay: a box from a throw-away key, in which the
 * sender names itself and signs.
 */

const SEALED_SENDER_VERSION = 1;
const KEY_BYTES = 32;

/** A call rings now or not at all. */
const MAX_CALL_SKEW_MS = 60_000;

/** The wire form; all base64. */
export interface SealedEnvelope {
  ciphertext: string;
  nonce: string;
  /** The throw-away public key. */
  epk: string;
}

/** The Ed25519 key that this phone already trusts for an Orvel ID. */
export type SigningKeyResolver = (orvelId: string) => Uint8Array | null;

export interface SealedOpenOptions {
  /** Whether a sender without a known key may prove its name with the key that it brings along. */
  allowFirstContact?: boolean;
  /**
   * A message may have waited for weeks, and a relay have lied to its sender about the time; the ratchet
   * refuses one that is sent again.
   */
  isOfAnyTime?: boolean;
}

interface OpenedSealed {
  from: string;
  payload: string;
  ts: number;
  /** The key that the sender brought along, when that is what its signature was checked with. */
  tofuSigningKeyB64?: string;
}

export function sealEnvelope(
  recipientPublicKey: Uint8Array,
  from: string,
  signingKey: VaultKey,
  payload: string,
  ts: number,
  senderSigningPublicKey?: Uint8Array,
): SealedEnvelope {
  if (recipientPublicKey.length !== KEY_BYTES) {
    throw new Error("sealEnvelope: invalid recipient public key length");
  }
  const signed = utf8(
    JSON.stringify({
      v: SEALED_SENDER_VERSION,
      from,
      payload,
      ts,
      ...(senderSigningPublicKey && { spk: toB64(senderSigningPublicKey) }),
    }),
  );
  const signature = vault.sign(signingKey, signed);
  const plaintext = utf8(JSON.stringify({ i: toB64(signed), s: toB64(signature) }));
  const ephemeral = nacl.box.keyPair();
  try {
    const nonce = nacl.randomBytes(nacl.box.nonceLength);
    const ciphertext = nacl.box(plaintext, nonce, recipientPublicKey, ephemeral.secretKey);
    return {
      ciphertext: toB64(ciphertext),
      nonce: toB64(nonce),
      epk: toB64(ephemeral.publicKey),
    };
  } finally {
    ephemeral.secretKey.fill(0);
  }
}

/**
 * Takes off the cover that hides the sender; `envelope.ts` has a function of the same name for the
 * message inside. Null for whatever the envelope is to blame for; a locked vault is an error.
 */
export function openEnvelope(
  envelope: SealedEnvelope,
  secretKey: VaultKey,
  signingKeyOf: SigningKeyResolver,
  now: number,
  { allowFirstContact = false, isOfAnyTime = false }: SealedOpenOptions = {},
): OpenedSealed | null {
  const plaintext = openForeignBox(secretKey, envelope.ciphertext, envelope.nonce, envelope.epk);
  const sealed = plaintext && parseRecord(fromUtf8(plaintext));
  if (!isText(sealed?.i) || !isText(sealed.s)) return null;
  try {
    const signed = fromB64(sealed.i);
    const { v, from, payload, ts, spk } = parseRecord(fromUtf8(signed)) ?? {};
    if (v !== SEALED_SENDER_VERSION) return null;
    if (!isText(from) || !isText(payload) || !isNumber(ts)) return null;
    if (!isOfAnyTime && Math.abs(now - ts) > MAX_CALL_SKEW_MS) return null;

    const known = signingKeyOf(from);
    const brought = !known && allowFirstContact && isText(spk) ? spk : undefined;
    const signingKey = brought === undefined ? known : fromB64(brought);
    if (signingKey?.length !== KEY_BYTES) return null;
    if (!verifyDetached(signed, fromB64(sealed.s), signingKey)) return null;
    return { from, payload, ts, ...(brought !== undefined && { tofuSigningKeyB64: brought }) };
  } catch {
    return null;
  }
}
