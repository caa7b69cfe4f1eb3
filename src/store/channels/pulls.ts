import { ingestChannelPosts, normalizePullRow, type SignerResolver } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { getChannelCEK } from "@/crypto/publicChannelStore";
import type { PostRow } from "@/types/channel";
import type { FeedPost } from "@/types/feed";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { takeTurns } from "@/utils/slices";
import { addToFeed, openFeed, ownHead, storeProgress } from "./feeds";
import { guardFeed } from "./guards";
import { listenToOwner } from "./ownerEvents";
import { channelRelay, notifyOfPosts } from "./relay";
import { knownSigners } from "./signers";
import type { ChannelsStore } from "./state";

/** Checked at once, between two looks at the clock. */
const BATCH_ROWS = 8;
/** While page after page comes. Storing takes longer than checking them. */
const STORE_INTERVAL_MS = 1_000;

export interface Pulled {
  /** False: the relay has refused, and says why if it does. */
  ok: boolean;
  error?: string;
  /** The last number that the relay has given, whether its post was accepted or not; -1 for none. */
  lastRow: number;
  /** See `Ingested`. */
  isFollowedByStranger: boolean;
}

interface Reader {
  store: ChannelsStore;
  channelId: string;
  identity: Identity;
  cek: Uint8Array;
  signerOf: SignerResolver;
  check(): void;
}

/** By channel: what the relay has given so far, without a gap. */
const lastRows = new Map<string, number>();

/** Runs `work` when no other load of the channel does. Null: the user isn't in it. */
function whileReading<Result>(
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
  work: (reader: Reader) => Promise<Result>,
): Promise<Result | null> {
  const check = guardFeed(channelId);
  return inTurn(locks.feedOf(channelId), async () => {
    check();
    const cek = await getChannelCEK(channelId);
    check();
    if (!cek) return null;
    await openFeed(store, channelId);
    check();
    const signerOf = await knownSigners(identity);
    check();
    return work({ store, channelId, identity, cek, signerOf, check });
  });
}

/** Takes what follows the profile's head. Gives whether that has a successor by a stranger. */
async function take(
  { store, channelId, cek, signerOf, check }: Reader,
  rows: readonly PostRow[],
  wasFollowedByStranger: boolean,
): Promise<{ posts: FeedPost[]; isFollowedByStranger: boolean }> {
  const ordered = [...rows].sort((a, b) => a.seqNum - b.seqNum);
  const turns = takeTurns();
  const opened = [];
  let head = ownHead(store, channelId);
  let isFollowedByStranger = wasFollowedByStranger;
  for (let at = 0; at < ordered.length; at += BATCH_ROWS) {
    const batch = ordered.slice(at, at + BATCH_ROWS);
    const next = ingestChannelPosts(channelId, batch, cek, signerOf, head);
    isFollowedByStranger =
      next.isFollowedByStranger || (isFollowedByStranger && next.posts.length === 0);
    head = next.head;
    opened.push(...next.posts);
    await turns();
    check();
  }
  if (!head || opened.length === 0) return { posts: [], isFollowedByStranger };
  return { posts: addToFeed(store, channelId, opened, head), isFollowedByStranger };
}

function notifyNewPosts(
  { store, channelId, identity }: Reader,
  posts: readonly FeedPost[],
  lastKnown: number,
): void {
  const { subscribed } = store.getState();
  const name = subscribed.find((one) => one.channelId === channelId)?.name ?? channelId;
  const news = posts.filter(({ from, seqNum }) => from !== identity.orvelId && seqNum > lastKnown);
  if (news.length > 0) notifyOfPosts(channelId, name, news);
}

/** Page after page, until the relay has no more. */
async function readOn(reader: Reader, onPage?: () => void): Promise<Pulled> {
  const { store, channelId, check } = reader;
  const known = store.getState().heads[channelId]; // history is no news
  let lastRow = ownHead(store, channelId)?.seqNum ?? -1;
  lastRows.delete(channelId); // another profile's, or from before an answer that doesn't come now
  let isFollowedByStranger = false;
  const stored = { at: Date.now(), seqNum: lastRow };
  let news: FeedPost[] = [];
  const keep = async () => {
    const { seqNum } = ownHead(store, channelId) ?? stored;
    if (seqNum === stored.seqNum) return;
    await storeProgress(store, channelId);
    check();
    Object.assign(stored, { at: Date.now(), seqNum });
    if (known) notifyNewPosts(reader, news, known.seqNum);
    news = [];
  };
  for (;;) {
    const pull = channelRelay().pubchannelPull(channelId, lastRow);
    const { ok, error, posts } = await pull.catch(async (failure) => {
      await keep();
      throw failure;
    });
    check();
    const since = lastRow;
    const rows = (posts ?? [])
      .map(normalizePullRow)
      .filter((row) => row !== null)
      .filter(({ seqNum }) => Number.isSafeInteger(seqNum) && seqNum > since);
    if (!ok || rows.length === 0) {
      await keep();
      return { ok, error, lastRow, isFollowedByStranger };
    }
    const taken = await take(reader, rows, isFollowedByStranger);
    isFollowedByStranger = taken.isFollowedByStranger;
    news.push(...taken.posts);
    lastRow = Math.max(...rows.map(({ seqNum }) => seqNum));
    lastRows.set(channelId, lastRow);
    onPage?.();
    if (Date.now() - stored.at > STORE_INTERVAL_MS) await keep();
  }
}

/** Shows what this phone has of a feed, without the network. */
export const readFeed = (
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
): Promise<unknown> => whileReading(store, channelId, identity, async () => {});

/** Brings the feed up to date. Fails when no answer comes; null: the user isn't in the channel. */
export const pullFeed = (
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
  onPage?: () => void,
): Promise<Pulled | null> =>
  whileReading(store, channelId, identity, async (reader) => {
    // The relay tells what the owner has done while the user was away.
    const stopListening = listenToOwner(store, identity);
    try {
      return await readOn(reader, onPage);
    } finally {
      stopListening();
    }
  });

/** For whoever has just joined: a long history goes on loading. Never fails. */
export const pullFirstPage = (
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
): Promise<void> =>
  new Promise((resolve) => {
    const done = () => resolve();
    pullFeed(store, channelId, identity, done).then(done, done);
  });

/** A post that the relay has pushed. Gives whether one before it was missed. */
export async function takePushed(
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
  row: PostRow,
): Promise<boolean> {
  const isMissing = await whileReading(store, channelId, identity, async (reader) => {
    const known = store.getState().heads[channelId]?.seqNum ?? -1;
    const lastRow = Math.max(
      lastRows.get(channelId) ?? -1,
      ownHead(store, channelId)?.seqNum ?? -1,
    );
    const { posts } = await take(reader, [row], false);
    if (posts.length > 0) await storeProgress(store, channelId);
    reader.check();
    notifyNewPosts(reader, posts, known);
    if (row.seqNum > lastRow + 1) return ownHead(store, channelId)?.seqNum !== row.seqNum;
    lastRows.set(channelId, Math.max(lastRow, row.seqNum));
    return false;
  });
  return isMissing ?? false;
}
