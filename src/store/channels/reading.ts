import {
  ingestChannelPosts,
  type OpenedPost,
  type SignerResolver,
  verifyPostSignature,
} from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { getChannelCEK } from "@/crypto/publicChannelStore";
import { ORVEL_ID_RE } from "@/net/relay";
import { takeTurns } from "@/platform/time/takeTurns";
import type { PostRow } from "@/types/channel";
import type { FeedPost } from "@/types/feed";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { addToFeed, hideDeleted, openFeed, ownHead, progressOf } from "./feeds";
import { guardFeed } from "./guards";
import { notifyOfPosts } from "./relay";
import { knownSigners } from "./signers";
import type { ChannelsStore } from "./state";

/** How rows of the relay become posts of one profile's feed. */

/** A member can invent some: the first ones stay, and so do the newest. */
const MAX_FIRST_STRANGERS = 25;
const MAX_NEWEST_STRANGERS = 1_000;

export interface Reader {
  store: ChannelsStore;
  channelId: string;
  identity: Identity;
  cek: Uint8Array;
  signerOf: SignerResolver;
  check(): void;
}

/** Null: the user isn't in the channel. Fails for the identity of a profile that isn't open any more. */
export async function openReader(
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
): Promise<Reader | null> {
  const check = guardFeed(channelId, identity.secretKey.slot);
  const cek = await getChannelCEK(channelId);
  check();
  if (!cek) return null;
  await openFeed(store, channelId);
  check();
  const signerOf = await knownSigners(identity);
  check();
  return { store, channelId, identity, cek, signerOf, check };
}

/** One load of a channel goes to its end before the next one begins. */
export const inReading = <Result>(
  { channelId, check }: Reader,
  work: () => Promise<Result>,
): Promise<Result> =>
  inTurn(locks.feedOf(channelId), async () => {
    check();
    return work();
  });

export function withStranger(strangers: readonly string[], orvelId: string): string[] {
  const first = strangers.slice(0, MAX_FIRST_STRANGERS);
  if (first.includes(orvelId) || !ORVEL_ID_RE.test(orvelId)) return [...strangers];
  const newest = strangers.slice(MAX_FIRST_STRANGERS).filter((other) => other !== orvelId);
  return [...first, ...[...newest, orvelId].slice(-MAX_NEWEST_STRANGERS)];
}

interface Taken {
  /** Those that are new in the feed. */
  posts: FeedPost[];
  isAnyInPlace: boolean;
  /** The newest one behind them that carries its number but names another one. */
  stray: PostRow | null;
}

/** Takes what follows the head. The rows are in order. */
export async function take(
  { store, channelId, cek, signerOf, check }: Reader,
  rows: readonly PostRow[],
): Promise<Taken> {
  const turns = takeTurns();
  const inPlace: OpenedPost[] = [];
  const readable: OpenedPost[] = [];
  let { strangers } = progressOf(store, channelId);
  let head = ownHead(store, channelId);
  let isAnyInPlace = false;
  let stray: PostRow | null = null;
  for (const row of rows) {
    const next = ingestChannelPosts(channelId, [row], cek, head);
    head = next.head;
    if (next.hasStrays) stray = row;
    for (const one of next.posts) {
      isAnyInPlace = true;
      stray = null;
      const key = signerOf(one.post.from);
      const isForged = key && !verifyPostSignature(channelId, one.post, one.sig, key);
      if (!key) strangers = withStranger(strangers, one.post.from);
      if (!isForged) inPlace.push(one);
      if (key && !isForged) readable.push(one);
    }
    await turns();
    check();
  }
  const posts =
    head && isAnyInPlace ? addToFeed(store, channelId, { inPlace, readable, head, strangers }) : [];
  await hideDeleted(store, channelId);
  check();
  const shown = new Set(store.getState().feeds[channelId]);
  return { posts: posts.filter((post) => shown.has(post)), isAnyInPlace, stray };
}

export function notifyNewPosts(
  { store, channelId, identity }: Reader,
  posts: readonly FeedPost[],
  lastKnown: number,
): void {
  const { subscribed } = store.getState();
  const name = subscribed.find((one) => one.channelId === channelId)?.name ?? channelId;
  const news = posts.filter(({ from, seqNum }) => from !== identity.orvelId && seqNum > lastKnown);
  if (news.length > 0) notifyOfPosts(channelId, name, news);
}
