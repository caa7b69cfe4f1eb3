/*
 * Signs channel posts, hashes them for the chain, encrypts them and checks them again. One byte
 * layout of the channel id and the post feeds both the signature and the post hash, each under its
 * own label. Sealing signs first and then encrypts the post together with its signature; reading
 * only decrypts and parses, so the caller still has to verify the signature against the author's
 * or a delegate's key.
 */
import type { ChannelPost } from "@/types/channel";
import { concatBytes, fromUtf8, toB64, tryFromB64, utf8 } from "@/utils/encoding";
import { isCount, isRecord, isText, parseRecord } from "@/utils/json";
import { nacl, sha256 } from "../primitives";
import { type VaultKey, vault } from "../vault";
import { hashOf, idBytes, labelled, u64 } from "./bytes";
import { type ChannelDelegation, verifyDelegation } from "./ownerActions";
import { isSigned } from "./signing";

const HASH_BYTES = 32;
const KEY_BYTES = 32;

/** The author's signing key; null for one whose posts aren't accepted. */
export type SignerResolver = (orvelId: string) => Uint8Array | null;

export interface OpenedPost {
  post: ChannelPost;
  sig: Uint8Array;
  postHash: Uint8Array;
}

/**
 * The order of these parts is itself signed and hashed. Changing it, or adding a part, invalidates
 * existing signatures and chain hashes.
 */
export const buildPostSignedInput = (channelId: string, post: ChannelPost): Uint8Array =>
  concatBytes(
    idBytes(channelId),
    u64(post.seqNum),
    post.prevHash,
    u64(post.ts),
    hashOf(post.body),
    post.attachmentsHash,
    u64(post.ttlMs),
  );

const signedBytes = (channelId: string, post: ChannelPost): Uint8Array =>
  labelled("CHANNEL_POST", buildPostSignedInput(channelId, post));

export const signPost = (channelId: string, post: ChannelPost, signingKey: VaultKey): Uint8Array =>
  vault.sign(signingKey, signedBytes(channelId, post));

/**
 * The bytes are built inside a callback, so that a malformed post which makes the building throw
 * counts as unsigned.
 */
export const verifyPostSignature = (
  channelId: string,
  post: ChannelPost,
  signature: Uint8Array,
  authorKey: Uint8Array,
): boolean => isSigned(() => signedBytes(channelId, post), signature, authorKey);

/**
 * The signature is hashed too, so the same post under another signature gives another hash.
 */
export const computePostHash = (
  channelId: string,
  post: ChannelPost,
  signature: Uint8Array,
): Uint8Array =>
  sha256(labelled("CHANNEL_POST_CHAIN", buildPostSignedInput(channelId, post), signature));

export const verifyChainLink = (
  channelId: string,
  post: ChannelPost,
  signature: Uint8Array,
  expectedHash: Uint8Array,
): boolean => nacl.verify(computePostHash(channelId, post, signature), expectedHash);

export function sealChannelPost(
  channelId: string,
  post: ChannelPost,
  signingKey: VaultKey,
  cek: Uint8Array,
): { ciphertextB64: string; nonceB64: string; postHash: Uint8Array } {
  const signature = signPost(channelId, post, signingKey);
  const { from, body, ts, seqNum, ttlMs } = post;
  const [prevHash, attachmentsHash] = [toB64(post.prevHash), toB64(post.attachmentsHash)];
  // Both hashes travel as base64, because JSON would turn a byte array into an object with
  // numbered keys.
  const inner = { from, body, ts, seqNum, prevHash, ttlMs, attachmentsHash };
  const text = JSON.stringify({ i: inner, s: toB64(signature) });
  // Each seal needs a fresh nonce: repeating one under the same key would expose both texts.
  const nonce = nacl.randomBytes(nacl.secretbox.nonceLength);
  return {
    ciphertextB64: toB64(nacl.secretbox(utf8(text), nonce, cek)),
    nonceB64: toB64(nonce),
    postHash: computePostHash(channelId, post, signature),
  };
}

function parsePost(fields: Record<string, unknown>): ChannelPost | null {
  // A missing ttlMs is read as 0, and 0 is then also what the signature check puts into the signed
  // bytes.
  const { from, body, ts, seqNum, ttlMs = 0 } = fields;
  const prevHash = tryFromB64(fields.prevHash, HASH_BYTES);
  const attachmentsHash = tryFromB64(fields.attachmentsHash, HASH_BYTES);
  if (!isText(from) || !isText(body) || !isCount(ts) || !isCount(seqNum) || !isCount(ttlMs)) {
    return null;
  }
  return prevHash && attachmentsHash
    ? { from, body, ts, seqNum, prevHash, ttlMs, attachmentsHash }
    : null;
}

/** What a member has sealed. Nothing says yet that it comes from whom it names. */
export function readSealedPost(
  ciphertextB64: string,
  nonceB64: string,
  cek: Uint8Array,
): { post: ChannelPost; sig: Uint8Array } | null {
  const ciphertext = tryFromB64(ciphertextB64);
  const nonce = tryFromB64(nonceB64, nacl.secretbox.nonceLength);
  // secretbox.open throws on a key or nonce of the wrong length, so both are checked before it and
  // give null.
  if (!ciphertext || !nonce || cek.length !== KEY_BYTES) return null;
  const plain = nacl.secretbox.open(ciphertext, nonce, cek);
  const { i, s } = (plain && parseRecord(fromUtf8(plain))) ?? {};
  const post = isRecord(i) ? parsePost(i) : null;
  const sig = tryFromB64(s);
  return post && sig && { post, sig };
}

/** A post that was signed by somebody whom the channel has allowed to. */
export function verifyDelegatedPost(
  channelId: string,
  post: ChannelPost,
  signature: Uint8Array,
  delegation: ChannelDelegation,
  delegationSignature: Uint8Array,
  channelEd25519Pub: Uint8Array,
  revoked: ReadonlySet<number>,
): boolean {
  const { delegationSeq, validFrom, validUntil, delegateeEd25519Pub } = delegation;
  if (revoked.has(delegationSeq)) return false;
  if (!verifyDelegation(delegation, delegationSignature, channelEd25519Pub)) return false;
  // A bound of 0 means no bound. With validFrom 0 and validUntil 100, a post of time 100 passes
  // and one of 101 doesn't. The time compared is the post's own signed one, not the clock.
  if (validFrom > 0 && post.ts < validFrom) return false;
  if (validUntil > 0 && post.ts > validUntil) return false;
  // The delegatee's key may be used only now, after the channel's signature over the delegation
  // has held.
  return verifyPostSignature(channelId, post, signature, delegateeEd25519Pub);
}
