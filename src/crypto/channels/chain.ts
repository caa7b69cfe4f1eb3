import type { ChannelPost, PostRow, PostWire } from "@/types/channel";
import { isNumber, isRecord, isText } from "@/utils/json";
import { nacl } from "../primitives";
import type { ChannelHead } from "../publicChannelStore";
import type { VaultKey } from "../vault";
import {
  computePostHash,
  type OpenedPost,
  readSealedPost,
  type SignerResolver,
  sealChannelPost,
  verifyPostSignature,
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

export interface Ingested {
  /** In the order of the chain. */
  posts: OpenedPost[];
  head: ChannelHead | null;
  rejected: number;
  /**
   * The head has a successor by somebody who isn't known here. Those who know the author go on from
   * there.
   */
  isFollowedByStranger: boolean;
  /** The last row that a member has made for its place, whether it was accepted or not; -1 for none. */
  lastInPlace: number;
}

export function ingestChannelPosts(
  channelId: string,
  rows: readonly PostRow[],
  cek: Uint8Array,
  signerOf: SignerResolver,
  head: ChannelHead | null,
): Ingested {
  const result: Ingested = {
    posts: [],
    head,
    rejected: 0,
    isFollowedByStranger: false,
    lastInPlace: -1,
  };

  function accept({ seqNum, ciphertext, nonce }: PostRow): boolean {
    if (seqNum <= (result.head?.seqNum ?? -1)) return false;
    const sealed = readSealedPost(ciphertext, nonce, cek);
    if (sealed?.post.seqNum !== seqNum) return false;
    result.lastInPlace = seqNum;
    const { post, sig } = sealed;
    if (!nacl.verify(post.prevHash, result.head?.postHash ?? NO_HASH)) return false;
    const authorKey = signerOf(post.from);
    if (!authorKey) result.isFollowedByStranger = true;
    if (!authorKey || !verifyPostSignature(channelId, post, sig, authorKey)) return false;
    const postHash = computePostHash(channelId, post, sig);
    result.posts.push({ post, sig, postHash });
    result.head = { seqNum, postHash };
    result.isFollowedByStranger = false;
    return true;
  }

  for (const row of [...rows].sort((a, b) => a.seqNum - b.seqNum)) {
    if (!accept(row)) result.rejected += 1;
  }
  return result;
}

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
