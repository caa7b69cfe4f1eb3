import { normalizePullRow } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import type { PostRow } from "@/types/channel";
import type { FeedPost } from "@/types/feed";
import { progressOf, storeProgress } from "./feeds";
import { listenToOwner } from "./ownerEvents";
import { headOf, type Load, passedRows, rowsToPass } from "./passing";
import { inReading, notifyNewPosts, openReader, type Reader, take } from "./reading";
import { channelRelay } from "./relay";
import { type ChannelsStore, hasHiddenPosts } from "./state";

/** While page after page comes. Storing takes longer than checking them. */
const STORE_INTERVAL_MS = 1_000;
/** A relay may always have one more row. */
const MAX_USELESS_PAGES = 20;
/** Relays give far fewer at once. The rest comes with the next page. */
const MAX_PAGE_ROWS = 2_000;

export interface Pulled {
  /** False: the relay has refused, and says why if it does. */
  ok: boolean;
  error?: string;
  /** There is more, which hasn't been looked at. */
  isCut: boolean;
  /** All that follows the head has been looked at now, and not partly before. */
  isWhole: boolean;
  /**
   * The channel's last row, whether its post was accepted or not; -1 for none. Of a load that was cut
   * the last one that no relay can have invented.
   */
  lastRow: number;
  /** See `Ingested`. */
  isFollowedByStranger: boolean;
}

interface PullOptions {
  onPage?: () => void;
  /** All up to there has just been looked at. */
  after?: number;
  /** In a row, without a post that can be read. */
  maxUselessPages?: number;
  /** Asked after each page. */
  isEnough?: () => boolean;
}

/** By channel: what the relay has given so far, without a gap. */
const lastRows = new Map<string, number>();

/** Until their first loads are over. History is no news. */
const newChannels = new Set<string>();

const headNumber = ({ store, channelId }: Reader): number => headOf(progressOf(store, channelId));

function beginLoad(reader: Reader, after: number | undefined): Load {
  const { store, channelId, signers } = reader;
  const passed = passedRows(progressOf(store, channelId), signers.mark);
  const head = headNumber(reader);
  const start = Math.max(head, after ?? passed?.lastRow ?? -1);
  const isDoubtful = after === undefined && passed?.isSure === false && start > head;
  return {
    start,
    lastRow: isDoubtful ? start - 1 : start, // the relay shows first that it still has that row
    lastInPlace: passed?.isSure ? passed.lastRow : -1,
    hasGap: false,
    strangerAfter: passed?.isFollowedByStranger ? head : null,
  };
}

/** Notes where the next load goes on. */
function endLoad(reader: Reader, load: Load, isCut: boolean): Promise<void> {
  const { store, channelId, signers } = reader;
  const before = progressOf(store, channelId);
  const head = headOf(before);
  const rows = rowsToPass(load, head, isCut);
  const since = passedRows(before, signers.mark)?.since ?? Date.now();
  const passed = rows && { ...rows, head, signers: signers.mark, since };
  if (JSON.stringify(passed) === JSON.stringify(before.passed ?? null)) return Promise.resolve();
  store.setState(({ progress }) => ({
    progress: { ...progress, [channelId]: { ...before, passed } },
  }));
  return storeProgress(store, channelId);
}

type Page = Pick<Pulled, "ok" | "error"> & {
  posts: FeedPost[];
  isAnyRead: boolean;
  isLast: boolean;
};

async function readPage(reader: Reader, load: Load): Promise<Page> {
  const { channelId, check } = reader;
  const since = Math.max(load.lastRow, headNumber(reader)); // another load may have gone further
  const { ok, error, posts } = await channelRelay().pubchannelPull(channelId, since);
  check();
  const rows = (posts ?? [])
    .map(normalizePullRow)
    .filter((row) => row !== null)
    .filter(({ seqNum }) => Number.isSafeInteger(seqNum) && seqNum > since)
    .sort((a, b) => a.seqNum - b.seqNum)
    .slice(0, MAX_PAGE_ROWS);
  if (ok && since < load.start && rows[0]?.seqNum !== load.start) {
    // It was invented, and posts may stand where the earlier load saw none.
    load.start = headNumber(reader);
    load.lastRow = load.start;
    return readPage(reader, load);
  }
  load.lastRow = rows.at(-1)?.seqNum ?? since;
  lastRows.set(channelId, load.lastRow);
  if (!ok || rows.length === 0) {
    return { ok, error, posts: [], isAnyRead: false, isLast: true };
  }
  const taken = await take(reader, rows, load.strangerAfter === headNumber(reader));
  const head = headNumber(reader);
  const following = new Set(rows.map(({ seqNum }) => seqNum).filter((seqNum) => seqNum > head));
  const isWhole = following.size === load.lastRow - Math.max(since, head);
  load.hasGap = !isWhole || (load.hasGap && !taken.isAnyRead);
  load.lastInPlace = Math.max(load.lastInPlace, taken.lastInPlace);
  load.strangerAfter = taken.isFollowedByStranger ? head : null;
  return { ok, posts: taken.posts, isAnyRead: taken.isAnyRead, isLast: false };
}

/** Page after page, until the relay has no more, or nothing that can be read. */
async function readOn(reader: Reader, options: PullOptions): Promise<Pulled> {
  const { store, channelId, check } = reader;
  const { onPage, after, maxUselessPages = MAX_USELESS_PAGES, isEnough } = options;
  const before = store.getState().heads[channelId];
  if (!before) newChannels.add(channelId);
  const known = newChannels.has(channelId) ? null : before;
  const load = beginLoad(reader, after);
  lastRows.delete(channelId); // another profile's, or from before an answer that doesn't come now
  const stored = { at: Date.now(), seqNum: headNumber(reader) };
  let news: FeedPost[] = [];
  const keep = async () => {
    const seqNum = headNumber(reader);
    if (seqNum === stored.seqNum) return;
    await storeProgress(store, channelId);
    check();
    Object.assign(stored, { at: Date.now(), seqNum });
    if (known) notifyNewPosts(reader, news, known.seqNum);
    news = [];
  };
  const end = async (isCut: boolean) => {
    await keep();
    await endLoad(reader, load, isCut);
    check();
  };
  let uselessPages = 0;
  for (;;) {
    const page = await inReading(reader, () => readPage(reader, load)).catch(async (failure) => {
      check();
      await (load.lastRow > load.start ? end(true) : keep());
      throw failure;
    });
    news.push(...page.posts);
    uselessPages = page.isAnyRead ? 0 : uselessPages + 1;
    const isEndless = !page.isLast && uselessPages === maxUselessPages;
    const isCut = isEndless || (!page.isLast && isEnough?.() === true);
    if (!page.isLast && !isCut) {
      onPage?.();
      if (Date.now() - stored.at > STORE_INTERVAL_MS) await keep();
      continue;
    }
    await end(isEndless);
    const { ok, error } = page;
    const head = headNumber(reader);
    return {
      ok,
      error,
      isCut,
      isWhole: !isCut && load.start <= head,
      lastRow: isCut ? Math.max(head, load.lastInPlace) : load.lastRow,
      isFollowedByStranger: load.strangerAfter === head,
    };
  }
}

/** Shows what this phone has of a feed, without the network. */
export const readFeed = (
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
): Promise<unknown> => openReader(store, channelId, identity);

/** Tells screens that it runs. */
async function whileLoading<Result>(
  { getState, setState }: ChannelsStore,
  channelId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  setState(({ loading }) => ({ loading: [...loading, channelId] }));
  try {
    return await work();
  } finally {
    setState(({ loading }) => {
      const at = loading.indexOf(channelId);
      return { loading: loading.filter((_, i) => i !== at) };
    });
    if (!getState().loading.includes(channelId)) newChannels.delete(channelId);
  }
}

/** Brings the feed up to date. Fails when no answer comes; null: the user isn't in the channel. */
export async function pullFeed(
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
  options: PullOptions = {},
): Promise<Pulled | null> {
  const reader = await openReader(store, channelId, identity);
  if (!reader) return null;
  // The relay tells what the owner has done while the user was away.
  const stopListening = listenToOwner(store, identity);
  try {
    return await whileLoading(store, channelId, () => readOn(reader, options));
  } finally {
    stopListening();
  }
}

/** For whoever has just joined: a long history goes on loading. Never fails. */
export const pullFirstPage = (
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
): Promise<void> =>
  new Promise((resolve) => {
    const onPage = () => resolve();
    pullFeed(store, channelId, identity, { onPage }).then(onPage, onPage);
  });

/**
 * A post that the relay has pushed. Gives whether a pull is due: one before it was missed, or it is the
 * first that only others can read, which the pull notes.
 */
export async function takePushed(
  store: ChannelsStore,
  channelId: string,
  identity: Identity,
  row: PostRow,
): Promise<boolean> {
  const reader = await openReader(store, channelId, identity);
  if (!reader) return false;
  return inReading(reader, async () => {
    const known = store.getState().heads[channelId]?.seqNum ?? -1;
    const lastRow = Math.max(lastRows.get(channelId) ?? -1, headNumber(reader));
    const { posts, isAnyRead, isFollowedByStranger } = await take(reader, [row], false);
    if (isFollowedByStranger && !hasHiddenPosts(channelId)(store.getState())) return true;
    if (isAnyRead) await storeProgress(store, channelId);
    reader.check();
    notifyNewPosts(reader, posts, known);
    if (row.seqNum > lastRow + 1) return headNumber(reader) !== row.seqNum;
    lastRows.set(channelId, Math.max(lastRow, row.seqNum));
    return false;
  });
}
