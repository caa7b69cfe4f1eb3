import { type OpenedPost, openPostBody } from "@/crypto/channels";
import {
  type ChannelHead,
  getBannedMembers,
  getChannelHead,
  saveChannelHead,
} from "@/crypto/publicChannelStore";
import { loadChannelFeed, loadChannelProgress, NO_PROGRESS, saveChannelFeed } from "@/db/local";
import type { FeedPost, FeedProgress, SentPost } from "@/types/feed";
import { fromB64, toB64 } from "@/utils/encoding";
import type { ChannelsStore } from "./state";

/**
 * The posts that a profile has read of each channel. A feed and its progress change together, in
 * memory and in the database, so that no post is skipped or read twice, whenever the app ends.
 */

export const postToFeed = (channelId: string, { post }: OpenedPost): FeedPost => {
  const { text, senderName, media } = openPostBody(post.body);
  const { from, ts, seqNum } = post;
  return { id: `${channelId}:${seqNum}`, from, body: text, senderName, media, ts, seqNum };
};

/** One for each number; the new ones take the place of those that are there. */
export function mergeFeedPosts(
  present: readonly FeedPost[],
  incoming: readonly FeedPost[],
): FeedPost[] {
  const last = present.at(-1)?.seqNum ?? -1;
  if (incoming.every(({ seqNum }, i) => seqNum > (incoming[i - 1]?.seqNum ?? last))) {
    return [...present, ...incoming];
  }
  const bySeqNum = new Map([...present, ...incoming].map((post) => [post.seqNum, post]));
  return [...bySeqNum.values()].sort((a, b) => a.seqNum - b.seqNum);
}

/** What owners have deleted, by channel id: it holds for posts that come later too. */
const deleted = new Map<string, Set<number>>();

export const isDeleted = (channelId: string, seqNum: number): boolean =>
  deleted.get(channelId)?.has(seqNum) ?? false;

function hiddenIn(store: ChannelsStore, channelId: string): (post: FeedPost) => boolean {
  const banned = new Set(store.getState().banned[channelId]);
  return ({ from, seqNum }) => banned.has(from) || isDeleted(channelId, seqNum);
}

async function dropHidden(store: ChannelsStore, channelId: string): Promise<void> {
  const { feeds } = store.getState();
  const isAway = hiddenIn(store, channelId);
  const posts = feeds[channelId] ?? [];
  if (!posts.some(isAway)) return;
  store.setState({ feeds: { ...feeds, [channelId]: posts.filter((post) => !isAway(post)) } });
  await persistFeed(store, channelId);
}

/**
 * Reads what is stored of a channel. Before anything changes in a feed: else the new part would take
 * the place of the whole.
 */
export async function openFeed(store: ChannelsStore, channelId: string): Promise<void> {
  if (store.getState().feeds[channelId]) return;
  const [head, banned] = await Promise.all([
    getChannelHead(channelId),
    getBannedMembers(channelId),
  ]);
  const progress = await loadChannelProgress(channelId);
  const posts = await loadChannelFeed(channelId);
  const { head: readTo, sent } = progress;
  const isLost = readTo !== null && posts.length === 0; // what can't be read any more is loaded anew
  store.setState((state) => {
    if (state.feeds[channelId]) return state;
    return {
      feeds: { ...state.feeds, [channelId]: posts },
      progress: { ...state.progress, [channelId]: isLost ? { head: null, sent } : progress },
      heads: head ? { [channelId]: head, ...state.heads } : state.heads,
      banned: banned.length > 0 ? { [channelId]: banned, ...state.banned } : state.banned,
    };
  });
  await dropHidden(store, channelId).catch(() => {});
}

export async function persistFeed(store: ChannelsStore, channelId: string): Promise<void> {
  const { feeds, progress } = store.getState();
  const posts = feeds[channelId];
  if (posts) await saveChannelFeed(channelId, posts, progress[channelId]);
}

export const progressOf = (store: ChannelsStore, channelId: string): FeedProgress =>
  store.getState().progress[channelId] ?? NO_PROGRESS;

export function ownHead(store: ChannelsStore, channelId: string): ChannelHead | null {
  const { head } = progressOf(store, channelId);
  return head && { seqNum: head.seqNum, postHash: fromB64(head.postHashB64) };
}

const asArrived = (sent: readonly SentPost[], posts: readonly OpenedPost[]): SentPost[] => {
  const hashes = new Set(sent.length > 0 ? posts.map(({ postHash }) => toB64(postHash)) : []);
  return sent.map((one) =>
    one.postHashes.some((hash) => hashes.has(hash)) ? { ...one, hasArrived: true } : one,
  );
};

/** Checked posts, in the order of the chain. Gives those that the feed shows. Nothing is stored yet. */
export function addToFeed(
  store: ChannelsStore,
  channelId: string,
  opened: readonly OpenedPost[],
  head: ChannelHead,
): FeedPost[] {
  const isAway = hiddenIn(store, channelId);
  const posts = opened.map((one) => postToFeed(channelId, one)).filter((post) => !isAway(post));
  const before = store.getState().heads[channelId];
  const isNewest = !before || before.seqNum < head.seqNum;
  store.setState(({ feeds, progress, heads }) => ({
    feeds: { ...feeds, [channelId]: mergeFeedPosts(feeds[channelId] ?? [], posts) },
    progress: {
      ...progress,
      [channelId]: {
        head: { seqNum: head.seqNum, postHashB64: toB64(head.postHash) },
        sent: asArrived(progress[channelId]?.sent ?? [], opened),
      },
    },
    heads: isNewest ? { ...heads, [channelId]: head } : heads,
  }));
  return posts;
}

/** Never fails: the next change stores it too. */
export async function storeProgress(store: ChannelsStore, channelId: string): Promise<void> {
  const own = progressOf(store, channelId).head;
  const head = store.getState().heads[channelId];
  try {
    await persistFeed(store, channelId);
    // Never ahead of the feed.
    if (head && own?.seqNum === head.seqNum) await saveChannelHead(channelId, head);
  } catch {}
}

/** Takes away what is hidden from now on. */
export async function hideInFeed(store: ChannelsStore, channelId: string): Promise<void> {
  await openFeed(store, channelId);
  await dropHidden(store, channelId);
}

export async function deleteInFeed(
  store: ChannelsStore,
  channelId: string,
  seqNum: number,
): Promise<void> {
  deleted.set(channelId, (deleted.get(channelId) ?? new Set()).add(seqNum));
  await hideInFeed(store, channelId);
}
