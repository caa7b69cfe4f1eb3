import { ingestChannelPosts } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { getChannelCEK } from "@/crypto/publicChannelStore";
import type { PostRow } from "@/types/channel";
import type { FeedPost } from "@/types/feed";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { takeTurns } from "@/utils/takeTurns";
import { addToFeed, openFeed, ownHead } from "./feeds";
import { guardFeed } from "./guards";
import { notifyOfPosts } from "./relay";
import { knownSigners, type Signers } from "./signers";
import type { ChannelsStore } from "./state";

/** How rows of the relay become posts of one profile's feed. */

/** Checked at once, between two looks at the clock. */
const BATCH_ROWS = 8;

export interface Reader {
  store: ChannelsStore;
  channelId: string;
  identity: Identity;
  cek: Uint8Array;
  signers: Signers;
  check(): void;
}

/** Null: the user isn't in the channel. */
export async function openReader(
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
): Promise<Reader | null> {
  const check = guardFeed(channelId);
  const cek = await getChannelCEK(channelId);
  check();
  if (!cek) return null;
  await openFeed(store, channelId);
  check();
  const signers = await knownSigners(identity);
  check();
  return { store, channelId, identity, cek, signers, check };
}

/** Loads of a channel take turns page by page, so that none waits for another to end. */
export const inReading = <Result>(
  { channelId, check }: Reader,
  work: () => Promise<Result>,
): Promise<Result> =>
  inTurn(locks.feedOf(channelId), async () => {
    check();
    return work();
  });

interface Taken {
  /** Those that the feed shows. */
  posts: FeedPost[];
  isAnyRead: boolean;
  isFollowedByStranger: boolean;
  lastInPlace: number;
}

/** Takes what follows the profile's head. The rows are in order. */
export async function take(
  { store, channelId, cek, signers, check }: Reader,
  rows: readonly PostRow[],
  wasFollowedByStranger: boolean,
): Promise<Taken> {
  const turns = takeTurns();
  const opened = [];
  let head = ownHead(store, channelId);
  let isFollowedByStranger = wasFollowedByStranger;
  let lastInPlace = -1;
  for (let at = 0; at < rows.length; at += BATCH_ROWS) {
    const batch = rows.slice(at, at + BATCH_ROWS);
    const next = ingestChannelPosts(channelId, batch, cek, signers.keyOf, head);
    isFollowedByStranger =
      next.isFollowedByStranger || (isFollowedByStranger && next.posts.length === 0);
    lastInPlace = Math.max(lastInPlace, next.lastInPlace);
    head = next.head;
    opened.push(...next.posts);
    await turns();
    check();
  }
  const isAnyRead = opened.length > 0;
  const posts = head && isAnyRead ? addToFeed(store, channelId, opened, head) : [];
  return { posts, isAnyRead, isFollowedByStranger, lastInPlace };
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
