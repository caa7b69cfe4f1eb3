import type { WireEnvelope } from "@/types/wire";
import { fromB64, fromUtf8, toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { openForeignBox } from "./foreignBox";
import type { Identity } from "./identity";
import {
  carriesMessage,
  type FirstContactBlock,
  type InnerEnvelope,
  type InnerMessage,
  parseInnerEnvelope,
  type RatchetMessage,
} from "./innerEnvelope";
import { pickBucket, stripAndPad, unpad } from "./metadata/padding";
import { nacl } from "./primitives";
import { cloneState, type RatchetSession, ratchetDecrypt, ratchetEncrypt } from "./ratchet";
import type { RatchetHeader } from "./ratchetCodec";
import {
  openEnvelope as openSealedEnvelope,
  type SealedEnvelope,
  type SealedOpenOptions,
  type SigningKeyResolver,
  sealEnvelope,
} from "./sealedSender";
import { randomUuid } from "./uuid";
import { type VaultKey, vault } from "./vault";

export type {
  DeviceSync,
  FirstContactBlock,
  InnerMessage,
} from "./innerEnvelope";
export { PayloadTooLargeError, stripAndPad } from "./metadata/padding";

/**
 * One ratchet message in its envelope. v1 is a box between the two identity keys, which the relay
 * delivers with the sender's name; v2 is sealed, and the relay sees only whom it is for.
 */

export interface BoxEnvelope {
  ciphertextB64: string;
  nonceB64: string;
}

/** Boxes a padded inner record from an identity key to another. */
export function boxInner(
  inner: InnerEnvelope,
  recipientPublicKey: Uint8Array,
  secretKey: VaultKey,
): BoxEnvelope {
  const nonce = nacl.randomBytes(nacl.box.nonceLength);
  const ciphertext = vault.box(secretKey, stripAndPad(inner), nonce, recipientPublicKey);
  return { ciphertextB64: toB64(ciphertext), nonceB64: toB64(nonce) };
}

/** Fails for a text that fits into no envelope, even with nothing beside it. */
export function needRoomFor(plaintext: string): void {
  pickBucket(Math.ceil(utf8(plaintext).length / 3) * 4);
}

/** Advances the session. */
export function encryptWithRatchet(session: RatchetSession, plaintext: string): RatchetMessage {
  const { header, ciphertext, nonce } = ratchetEncrypt(session, utf8(plaintext));
  return {
    ratchetKeyB64: toB64(header.ratchetKey),
    n: header.n,
    pn: header.pn,
    ciphertextB64: toB64(ciphertext),
    nonceB64: toB64(nonce),
    ...(header.pqPub && { pqPubB64: toB64(header.pqPub) }),
    ...(header.pqCt && { pqCtB64: toB64(header.pqCt) }),
  };
}

/** Advances the session too, unless the message isn't of it: then the result is null. */
function decryptWithRatchet(session: RatchetSession, ratchet: RatchetMessage): string | null {
  const plaintext = ratchetDecrypt(
    session,
    parseRatchetHeader(ratchet),
    fromB64(ratchet.ciphertextB64),
    fromB64(ratchet.nonceB64),
  );
  return plaintext && fromUtf8(plaintext);
}

/** A box of the identity for itself, which the relay copies to the user's other devices. */
export function envelopeForOwnDevices(
  { orvelId, publicKey, secretKey }: Identity,
  content: Pick<InnerEnvelope, "ratchet" | "x3dh" | "deviceSync">,
): WireEnvelope {
  const inner: InnerEnvelope = { v: 2, from: orvelId, selfCopy: true, ...content };
  const { ciphertextB64, nonceB64 } = boxInner(inner, publicKey, secretKey);
  return {
    id: randomUuid(),
    to: orvelId,
    ciphertext: ciphertextB64,
    nonce: nonceB64,
    wakeHint: "silent",
    selfCopy: true,
  };
}

/**
 * `newState` is what to save before the envelope leaves. Its opening stays with it, and so travels
 * with every message until the peer has answered: any of them may be the first that arrives. `id`: the
 * message's, for the envelope may bear another one.
 */
export function encryptMessage(
  plaintext: string,
  from: string,
  recipientPublicKey: Uint8Array,
  secretKey: VaultKey,
  session: RatchetSession,
  id?: string,
): { envelope: BoxEnvelope; newState: RatchetSession } {
  const ratchet = encryptWithRatchet(session, plaintext);
  const inner: InnerEnvelope = {
    v: 2,
    from,
    ...(id && { id }),
    ratchet,
    ...(session.x3dhInit && { x3dh: session.x3dhInit }),
  };
  const envelope = boxInner(inner, recipientPublicKey, secretKey);
  return { envelope, newState: { ...session } };
}

/** What a sealed envelope needs beside the message to open a session. */
export interface FirstContact {
  block: FirstContactBlock;
  senderSigningPublicKey: Uint8Array;
}

/** As `encryptMessage`. A session with a pending opening needs `firstContact`. */
export function encryptMessageV2(
  plaintext: string,
  from: string,
  recipientPublicKey: Uint8Array,
  signingKey: VaultKey,
  session: RatchetSession,
  ts: number,
  firstContact?: FirstContact,
  id?: string,
): { wire: SealedEnvelope; newState: RatchetSession } {
  const ratchet = encryptWithRatchet(session, plaintext);
  const inner: InnerEnvelope = {
    v: 2,
    from,
    toKey: toB64(recipientPublicKey),
    ...(id && { id }),
    ratchet,
    ...(firstContact && session.x3dhInit && { x3dh: session.x3dhInit }),
    ...(firstContact && { fc: firstContact.block }),
  };
  const wire = sealEnvelope(
    recipientPublicKey,
    from,
    signingKey,
    toB64(stripAndPad(inner)),
    ts,
    firstContact?.senderSigningPublicKey,
  );
  return { wire, newState: { ...session } };
}

/**
 * Opens the message itself; `sealedSender.ts` has a function of the same name for the cover around it.
 * Null when the box isn't that sender's, or holds neither a message nor a device sync.
 */
export function openEnvelope(
  { ciphertextB64, nonceB64 }: BoxEnvelope,
  senderPublicKey: Uint8Array,
  secretKey: VaultKey,
): InnerEnvelope | null {
  const padded = openForeignBox(secretKey, ciphertextB64, nonceB64, senderPublicKey);
  return padded && parseInnerEnvelope(unpad(padded));
}

/** The signing key of a first contact; whether it may be trusted is the caller's to decide. */
export type OpenedMessage = InnerMessage & { tofuSigningKeyB64?: string };

export function openEnvelopeV2(
  wire: SealedEnvelope,
  secretKey: VaultKey,
  signingKeyOf: SigningKeyResolver,
  now: number,
  options: SealedOpenOptions = {},
): OpenedMessage | null {
  const sealed = openSealedEnvelope(wire, secretKey, signingKeyOf, now, {
    isOfAnyTime: true,
    ...options,
  });
  const padded = tryFromB64(sealed?.payload);
  const inner = padded && parseInnerEnvelope(unpad(padded));
  if (!carriesMessage(inner) || inner.from !== sealed?.from) return null;
  const { tofuSigningKeyB64 } = sealed;
  if (tofuSigningKeyB64 === undefined) return inner;
  return inner.x3dh && inner.fc ? { ...inner, tofuSigningKeyB64 } : null;
}

/** A post-quantum field counts only when it holds something. */
export const parseRatchetHeader = (ratchet: RatchetMessage): RatchetHeader => ({
  ratchetKey: fromB64(ratchet.ratchetKeyB64),
  n: ratchet.n,
  pn: ratchet.pn,
  ...(ratchet.pqPubB64 && { pqPub: fromB64(ratchet.pqPubB64) }),
  ...(ratchet.pqCtB64 && { pqCt: fromB64(ratchet.pqCtB64) }),
});

interface DecryptedMessage {
  from: string;
  body: string;
  newState: RatchetSession;
}

export const tryDecryptMessage = (
  box: BoxEnvelope,
  senderPublicKey: Uint8Array,
  secretKey: VaultKey,
  session: RatchetSession,
): DecryptedMessage | null =>
  decryptOpened(() => openEnvelope(box, senderPublicKey, secretKey), session);

export const decryptMessageV2 = (
  wire: SealedEnvelope,
  secretKey: VaultKey,
  signingKeyOf: SigningKeyResolver,
  session: RatchetSession,
  now: number,
): DecryptedMessage | null =>
  decryptOpened(() => openEnvelopeV2(wire, secretKey, signingKeyOf, now), session);

function decryptOpened(
  open: () => InnerEnvelope | null,
  session: RatchetSession,
): DecryptedMessage | null {
  try {
    const inner = open();
    if (!carriesMessage(inner)) return null;
    // The peer has answered, so the session's own opening has done its work.
    const { x3dhInit: _, ...newState } = cloneState(session);
    const body = decryptWithRatchet(newState, inner.ratchet);
    return body === null ? null : { from: inner.from, body, newState };
  } catch {
    return null;
  }
}
