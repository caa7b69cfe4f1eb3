import { type OpenedPost, openPostBody } from "@/crypto/channels";
import {
  type ChannelHead,
  getBannedMembers,
  getChannelHead,
  saveChannelHead,
} from "@/crypto/publicChannelStore";
import { FEED_MAX_POSTS, loadChannelFeed, NO_PROGRESS, saveChannelFeed } from "@/db/local";
import type { FeedPost, FeedProgress, PostMark, SentPost } from "@/types/feed";
import { fromB64, toB64 } from "@/utils/encoding";
import { idOfPost, inFeedOrder } from "@/utils/feedPosts";
import { without } from "@/utils/without";
import { withdrawNotifications } from "./relay";
import type { ChannelsStore } from "./state";
import { toldDeletions } from "./told";

/**
 * The posts that a profile has read of each channel. A feed and its progress change together, in
 * memory and in the database, so that no post is skipped or read twice, whenever the app ends.
 */

export function postToFeed(channelId: string, { post }: OpenedPost): FeedPost {
  const { text, senderName, media } = openPostBody(post.body);
  const { from, ts, seqNum } = post;
  return { id: idOfPost(channelId, post), from, body: text, senderName, media, ts, seqNum };
}

/** One that is there already stays as it is. */
export function mergeFeedPosts(
  present: readonly FeedPost[],
  incoming: readonly FeedPost[],
): FeedPost[] {
  const last = present.at(-1)?.seqNum ?? -1;
  if (incoming.every(({ seqNum }, i) => seqNum > (incoming[i - 1]?.seqNum ?? last))) {
    return [...present, ...incoming];
  }
  const byId = new Map([...incoming, ...present].map((post) => [post.id, post]));
  return [...byId.values()].sort(inFeedOrder);
}

export const progressOf = (store: ChannelsStore, channelId: string): FeedProgress =>
  store.getState().progress[channelId] ?? NO_PROGRESS;

/** In memory. */
export const changeProgress = (
  store: ChannelsStore,
  channelId: string,
  change: Partial<FeedProgress>,
): void =>
  store.setState(({ progress }) => ({
    progress: { ...progress, [channelId]: { ...NO_PROGRESS, ...progress[channelId], ...change } },
  }));

/** Posts that the relay doesn't have, or hasn't shown again yet. */
export function goneFrom(store: ChannelsStore, channelId: string): ReadonlySet<string> {
  const { awaited, lost } = progressOf(store, channelId);
  return new Set([...awaited, ...lost]);
}

async function dropPosts(
  store: ChannelsStore,
  channelId: string,
  isAway: (post: FeedPost) => boolean,
): Promise<void> {
  const { feeds } = store.getState();
  const posts = feeds[channelId] ?? [];
  const away = posts.filter(isAway);
  if (away.length === 0) return;
  withdrawNotifications(
    channelId,
    away.map(({ id }) => id),
  );
  store.setState({ feeds: { ...feeds, [channelId]: posts.filter((post) => !isAway(post)) } });
  await persistFeed(store, channelId);
}

/** Takes away the posts of those who are banned. */
export async function hideBanned(store: ChannelsStore, channelId: string): Promise<void> {
  await openFeed(store, channelId);
  const banned = new Set(store.getState().banned[channelId]);
  await dropPosts(store, channelId, ({ from }) => banned.has(from));
}

/**
 * Takes away what the owner has deleted. A deletion names a number, and holds for the post that has it
 * then: not for one that the relay has lost, nor for the next one with that number.
 */
export async function hideDeleted(store: ChannelsStore, channelId: string): Promise<void> {
  const told = toldDeletions(channelId);
  if (told.size === 0) return;
  const gone = goneFrom(store, channelId);
  const isDeleted = ({ id, seqNum }: FeedPost) => told.has(seqNum) && !gone.has(id);
  const posts = (store.getState().feeds[channelId] ?? []).filter(isDeleted);
  if (posts.length === 0) return;
  const deleted = [
    ...progressOf(store, channelId).deleted,
    ...posts.map(({ id, seqNum }) => ({ id, seqNum })),
  ].slice(-FEED_MAX_POSTS);
  changeProgress(store, channelId, { deleted });
  await dropPosts(store, channelId, isDeleted);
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
  const { posts, progress } = await loadChannelFeed(channelId);
  store.setState((state) => {
    if (state.feeds[channelId]) return state;
    return {
      feeds: { ...state.feeds, [channelId]: posts },
      progress: { ...state.progress, [channelId]: progress },
      heads: head ? { [channelId]: head, ...state.heads } : state.heads,
      banned: banned.length > 0 ? { [channelId]: banned, ...state.banned } : state.banned,
    };
  });
  await hideBanned(store, channelId).catch(() => {});
}

export async function persistFeed(store: ChannelsStore, channelId: string): Promise<void> {
  const { feeds, progress } = store.getState();
  const posts = feeds[channelId];
  if (posts) await saveChannelFeed(channelId, posts, progress[channelId]);
}

export const headOf = (mark: PostMark | null): ChannelHead | null =>
  mark && { seqNum: mark.seqNum, postHash: fromB64(mark.postHashB64) };

export const ownHead = (store: ChannelsStore, channelId: string): ChannelHead | null =>
  headOf(progressOf(store, channelId).head);

function asArrived(sent: readonly SentPost[], posts: readonly OpenedPost[]): SentPost[] {
  if (sent.length === 0) return [];
  const places = new Map(posts.map(({ post, postHash }) => [toB64(postHash), post.seqNum]));
  return sent.map((one) => {
    const hash = one.postHashes.find((hash) => places.has(hash));
    if (hash === undefined) return one;
    return { ...one, postHashes: [hash], hasArrived: true, seqNum: places.get(hash) };
  });
}

/** A lost post that its author has sent again has its first time, and another number. */
function withoutCopies(
  present: readonly FeedPost[],
  incoming: readonly FeedPost[],
  gone: ReadonlySet<string>,
): readonly FeedPost[] {
  if (gone.size === 0) return present;
  const contentOf = ({ from, ts, body }: FeedPost) => JSON.stringify([from, ts, body]);
  const contents = new Set(incoming.map(contentOf));
  return present.filter((post) => !gone.has(post.id) || !contents.has(contentOf(post)));
}

/** What follows the head of a feed, checked. */
interface NewRows {
  /** In their place, in the order of the chain. */
  inPlace: readonly OpenedPost[];
  /** Those of them that this profile can read. */
  readable: readonly OpenedPost[];
  head: ChannelHead;
  strangers: string[];
}

/** Gives the posts that the feed shows. Nothing is stored yet. */
export function addToFeed(
  store: ChannelsStore,
  channelId: string,
  { inPlace, readable, head, strangers }: NewRows,
): FeedPost[] {
  const { heads: known, banned } = store.getState();
  const before = progressOf(store, channelId);
  const away = new Set(banned[channelId]);
  const deleted = new Set(before.deleted.map(({ id }) => id));
  const came = readable.map((one) => postToFeed(channelId, one));
  const posts = came.filter(({ id, from }) => !away.has(from) && !deleted.has(id));
  const again = new Set(inPlace.map(({ post }) => idOfPost(channelId, post)));
  const isGone = (id: string) => !again.has(id);
  const [awaited, lost] = [before.awaited.filter(isGone), before.lost.filter(isGone)];
  changeProgress(store, channelId, {
    head: { seqNum: head.seqNum, postHashB64: toB64(head.postHash) },
    last: null,
    stray: null,
    sent: asArrived(before.sent, inPlace),
    strangers,
    awaited,
    lost,
  });
  const isNewest = (known[channelId]?.seqNum ?? -1) < head.seqNum;
  store.setState(({ feeds, heads }) => {
    const present = withoutCopies(feeds[channelId] ?? [], posts, new Set([...awaited, ...lost]));
    return {
      feeds: { ...feeds, [channelId]: mergeFeedPosts(present, posts) },
      heads: isNewest ? { ...heads, [channelId]: head } : heads,
    };
  });
  return posts;
}

/** From its first row, or from an earlier head. Whatever doesn't come again is marked at the end. */
export function beginAnew(
  store: ChannelsStore,
  channelId: string,
  change: Partial<FeedProgress> = {},
  start: PostMark | null = null,
): void {
  const { head, formerHead, sent, deleted, lost } = progressOf(store, channelId);
  const posts = (store.getState().feeds[channelId] ?? []).slice(-FEED_MAX_POSTS);
  const isAfterStart = (seqNum = -1) => !start || seqNum > start.seqNum;
  const isHeadNewer = head && head.seqNum > (formerHead?.seqNum ?? -1);
  changeProgress(store, channelId, {
    head: start,
    formerHead: isHeadNewer ? head : formerHead,
    checkedHead: start,
    last: null,
    stray: null,
    sent: sent.map((one) => (isAfterStart(one.seqNum) ? { ...one, hasArrived: false } : one)),
    awaited: [...posts, ...deleted]
      .filter(({ id, seqNum }) => isAfterStart(seqNum) || lost.includes(id))
      .map(({ id }) => id),
    ...change,
  });
  toldDeletions(channelId).clear(); // the relay tells them again
}

/**
 * The relay has lost what follows `lastRow`, but still has the head from before the channel was read anew.
 * The posts in between stay as they were.
 */
export function returnToFormerHead(store: ChannelsStore, channelId: string, lastRow: number): void {
  const { formerHead: head, awaited, lost, deleted, sent } = progressOf(store, channelId);
  if (!head) return;
  const posts = [...(store.getState().feeds[channelId] ?? []), ...deleted];
  const between = new Set(posts.filter(({ seqNum }) => seqNum > lastRow).map(({ id }) => id));
  const isBetween = ({ seqNum = -1 }: SentPost) => seqNum > lastRow && seqNum <= head.seqNum;
  changeProgress(store, channelId, {
    head,
    last: null,
    stray: null,
    awaited: awaited.filter((id) => !between.has(id) || lost.includes(id)),
    sent: sent.map((one) => (isBetween(one) ? { ...one, hasArrived: true } : one)),
  });
  const newest = { seqNum: head.seqNum, postHash: fromB64(head.postHashB64) };
  store.setState(({ heads }) =>
    (heads[channelId]?.seqNum ?? -1) < head.seqNum
      ? { heads: { ...heads, [channelId]: newest } }
      : {},
  );
}

/** The relay had a newer row once, whoever has read it. */
export const forgetHead = ({ setState }: ChannelsStore, channelId: string): void =>
  setState(({ heads }) => ({ heads: without(heads, channelId) }));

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
