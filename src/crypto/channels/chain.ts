import type { ChannelPost, PostRow, PostWire } from "@/types/channel";
import { isNumber, isRecord, isText } from "@/utils/json";
import { nacl } from "../primitives";
import type { ChannelHead } from "../publicChannelStore";
import type { VaultKey } from "../vault";
import {
  computePostHash,
  type OpenedPost,
  readSealedPost,
  sealChannelPost,
  verifyChainLink,
} from "./posts";

/** Each post names the one before it. A relay can hold posts back, but neither change nor add one. */

const NO_HASH = new Uint8Array(32);

interface NewPost extends Pick<ChannelPost, "from" | "body" | "ts"> {
  ttlMs?: number;
  attachmentsHash?: Uint8Array;
}

interface BuiltPost {
  wire: PostWire;
  seqNum: number;
  postHash: Uint8Array;
  /** Holds once the relay has taken the post. */
  newHead: ChannelHead;
}

export function buildAndSealPost(
  channelId: string,
  { from, body, ts, ttlMs = 0, attachmentsHash = NO_HASH }: NewPost,
  head: ChannelHead | null,
  signingKey: VaultKey,
  cek: Uint8Array,
): BuiltPost {
  const seqNum = head ? head.seqNum + 1 : 0;
  const prevHash = head?.postHash ?? NO_HASH;
  const post = { from, body, ts, seqNum, prevHash, ttlMs, attachmentsHash };
  const sealed = sealChannelPost(channelId, post, signingKey, cek);
  const { ciphertextB64: ciphertext, nonceB64: nonce, postHash } = sealed;
  return { wire: { ciphertext, nonce }, seqNum, postHash, newHead: { seqNum, postHash } };
}

interface Ingested {
  /** Those that stand in their place, in the order of the chain. Nobody has checked their authors. */
  posts: OpenedPost[];
  /** The newest of them. */
  head: ChannelHead | null;
  /** Rows after the head carry their number, but none names it. */
  hasStrays: boolean;
}

/**
 * Whoever reads the same rows gets the same chain, whomever they know: a row is in its place if it opens,
 * carries its own number, and names the newest one in its place before it.
 */
export function ingestChannelPosts(
  channelId: string,
  rows: readonly PostRow[],
  cek: Uint8Array,
  head: ChannelHead | null,
): Ingested {
  const result: Ingested = { posts: [], head, hasStrays: false };
  for (const { seqNum, ciphertext, nonce } of [...rows].sort((a, b) => a.seqNum - b.seqNum)) {
    if (seqNum <= (result.head?.seqNum ?? -1)) continue;
    const sealed = readSealedPost(ciphertext, nonce, cek);
    if (sealed?.post.seqNum !== seqNum) continue;
    result.hasStrays = !nacl.verify(sealed.post.prevHash, result.head?.postHash ?? NO_HASH);
    if (result.hasStrays) continue;
    const postHash = computePostHash(channelId, sealed.post, sealed.sig);
    result.posts.push({ ...sealed, postHash });
    result.head = { seqNum, postHash };
  }
  return result;
}

/** Whether it opens, and stands where its author has meant it to. */
export const carriesItsNumber = (
  { seqNum, ciphertext, nonce }: PostRow,
  cek: Uint8Array,
): boolean => readSealedPost(ciphertext, nonce, cek)?.post.seqNum === seqNum;

/** Whether the head's own row is among these. */
export const hasHeadRow = (
  channelId: string,
  rows: readonly PostRow[],
  cek: Uint8Array,
  { seqNum, postHash }: ChannelHead,
): boolean =>
  rows.some((row) => {
    const sealed = row.seqNum === seqNum && readSealedPost(row.ciphertext, row.nonce, cek);
    return sealed && verifyChainLink(channelId, sealed.post, sealed.sig, postHash);
  });

/** As a relay hands it out; null for anything else. */
export function normalizePullRow(row: unknown): PostRow | null {
  if (!isRecord(row)) return null;
  const seqNum = row.seqNum ?? row.seq_num;
  const ciphertext = row.ciphertext ?? row.ciphertext_b64;
  const nonce = row.nonce ?? row.nonce_b64;
  return isNumber(seqNum) && isText(ciphertext) && isText(nonce)
    ? { seqNum, ciphertext, nonce }
    : null;
}
