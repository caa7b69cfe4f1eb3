import { hasHeadRow, normalizePullRow } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import type { PostRow } from "@/types/channel";
import type { FeedPost, FeedProgress } from "@/types/feed";
import { HOUR_MS } from "@/utils/durations";
import { messageOf } from "@/utils/messageOf";
import {
  beginAnew,
  changeProgress,
  forgetHead,
  hideDeleted,
  ownHead,
  progressOf,
  storeProgress,
} from "./feeds";
import { listenToOwner } from "./ownerEvents";
import { inReading, notifyNewPosts, openReader, type Reader, take } from "./reading";
import { channelRelay } from "./relay";
import { repeatForOwner } from "./repeating";
import { fetchMissingKeys } from "./signers";
import { type ChannelsStore, without } from "./state";
import { toldBans, toldDeletions } from "./told";

/** While page after page comes. Storing takes longer than checking them. */
const STORE_INTERVAL_MS = 1_000;
/** A relay may always have one more row. */
const MAX_USELESS_PAGES = 20;
/** Relays give far fewer at once. The rest comes with the next page. */
const MAX_PAGE_ROWS = 2_000;
/** Any member can make it look as if the chain went on elsewhere. */
const DOUBT_INTERVAL_MS = HOUR_MS;

export interface Pulled {
  /** False: the relay has refused, and says why if it does. */
  ok: boolean;
  error?: string;
  /** There is more, which hasn't been looked at. */
  isCut: boolean;
  /** The channel's last row, whether it stands in its place or not; -1 for none. */
  lastRow: number;
}

interface PullOptions {
  onPage?: () => void;
  /** In a row, with nothing in its place. */
  maxUselessPages?: number;
  /** Asked after each page. */
  isEnough?: () => boolean;
  /** The user is about to post: it must not happen beside the chain. */
  isBeforePost?: boolean;
}

/** Until their first loads are over. History is no news. */
const newChannels = new Set<string>();

/** The rows of a page, up to the first number that is missing. */
function rowsAfter(since: number, posts: readonly unknown[]): PostRow[] {
  const rows = posts
    .map(normalizePullRow)
    .filter((row) => row !== null)
    .filter(({ seqNum }) => Number.isSafeInteger(seqNum) && seqNum > since)
    .sort((a, b) => a.seqNum - b.seqNum)
    .slice(0, MAX_PAGE_ROWS);
  const end = rows.findIndex(({ seqNum }, i) => seqNum > (rows[i - 1]?.seqNum ?? since) + 1);
  return end < 0 ? rows : rows.slice(0, end);
}

interface Place {
  lastRow: number;
  /** The next page has to show that the relay still has the head's row. */
  isAtHead: boolean;
  /** See `Ingested`. */
  hasStrays: boolean;
  /** In a row, with nothing in its place. */
  uselessPages: number;
}

/** How far it has come: each page changes it. */
interface Load extends Place {
  /** Strays are a reason to read the channel anew, once. */
  mayDoubt: boolean;
}

const atHead = ({ store, channelId }: Reader): Place => {
  const { head } = progressOf(store, channelId);
  const lastRow = head ? head.seqNum - 1 : -1;
  return { lastRow, isAtHead: head !== null, hasStrays: false, uselessPages: 0 };
};

/**
 * A new contact's posts come only when the channel is read anew. So it is where what was stored couldn't
 * be read whole: there are posts then, but no head.
 */
function beginLoad(reader: Reader): Place {
  const { store, channelId, signerOf } = reader;
  const { strangers, cutAt, head, awaited } = progressOf(store, channelId);
  const others = strangers.filter((orvelId) => !signerOf(orvelId));
  const isHeadLost = !head && cutAt === null && awaited.length === 0;
  const isAnew = others.length < strangers.length || isHeadLost;
  if (isAnew) beginAnew(store, channelId, { strangers: others });
  else if (cutAt !== null) return { ...atHead(reader), lastRow: cutAt, isAtHead: false };
  toldDeletions(channelId).clear();
  toldBans(channelId).clear();
  return atHead(reader);
}

/** The relay has no more: what hasn't come again by now is lost. */
function endLoad({ store, channelId }: Reader): void {
  const { awaited, lost, cutAt } = progressOf(store, channelId);
  if (awaited.length === 0 && cutAt === null) return;
  const gone = awaited.length > 0 ? awaited : lost;
  changeProgress(store, channelId, { awaited: [], lost: gone, cutAt: null });
}

type Page = Pick<Pulled, "ok" | "error"> & { posts: FeedPost[]; isLast: boolean };

const LAST_PAGE = { ok: true, posts: [], isLast: true };

async function readPage(reader: Reader, load: Load): Promise<Page> {
  const { store, channelId, cek, check } = reader;
  const { lastRow } = load;
  const answer = await channelRelay().pubchannelPull(channelId, lastRow);
  check();
  if (!answer.ok || !answer.posts) return { ...LAST_PAGE, ok: false, error: answer.error };
  const rows = rowsAfter(lastRow, answer.posts);
  const { cutAt, head } = progressOf(store, channelId);
  const own = ownHead(store, channelId);
  const startAnew = (change?: Partial<FeedProgress>) => {
    beginAnew(store, channelId, change);
    Object.assign(load, atHead(reader), { mayDoubt: false });
    return readPage(reader, load);
  };
  if (load.isAtHead && own && !hasHeadRow(channelId, rows, cek, own)) {
    forgetHead(store, channelId);
    return startAnew();
  }
  if (rows.length === 0 && lastRow === cutAt) {
    changeProgress(store, channelId, { cutAt: null });
    Object.assign(load, atHead(reader));
    return readPage(reader, load);
  }
  if (rows.length === 0 && load.hasStrays && load.mayDoubt)
    return startAnew({ doubtedAt: Date.now() });
  if (rows.length === 0) return LAST_PAGE;
  const taken = await take(reader, rows);
  // Relays give more than one row at once, if they have more.
  const isLast = load.isAtHead && rows.every(({ seqNum }) => seqNum === head?.seqNum);
  load.lastRow = rows.at(-1)?.seqNum ?? lastRow;
  load.isAtHead = false;
  load.hasStrays = taken.hasStrays || (load.hasStrays && !taken.isAnyInPlace);
  load.uselessPages = taken.isAnyInPlace ? 0 : load.uselessPages + 1;
  return { ok: true, posts: taken.posts, isLast };
}

/** Page after page, until the relay has no more, or nothing that belongs to the chain. */
async function readOn(reader: Reader, options: PullOptions): Promise<Pulled> {
  const { store, channelId, check } = reader;
  const { onPage, maxUselessPages = MAX_USELESS_PAGES, isEnough, isBeforePost = false } = options;
  const before = store.getState().heads[channelId];
  if (!before) newChannels.add(channelId);
  const known = newChannels.has(channelId) ? null : before;
  const stored = { at: Date.now(), progress: progressOf(store, channelId) };
  let news: FeedPost[] = [];
  const keep = async () => {
    const progress = progressOf(store, channelId);
    if (progress === stored.progress) return;
    await storeProgress(store, channelId);
    check();
    Object.assign(stored, { at: Date.now(), progress });
    if (known) notifyNewPosts(reader, news, known.seqNum);
    news = [];
  };
  const { doubtedAt } = stored.progress;
  const mayDoubt = isBeforePost || Math.abs(Date.now() - doubtedAt) > DOUBT_INTERVAL_MS;
  const load = { ...beginLoad(reader), mayDoubt };
  for (;;) {
    const page = await readPage(reader, load).catch(async (failure) => {
      check();
      // They are of the relay's posts, which may be others than those here. The next load hears them again.
      toldDeletions(channelId).clear();
      await keep();
      throw failure;
    });
    news.push(...page.posts);
    const isCut = !page.isLast && load.uselessPages >= maxUselessPages;
    if (page.isLast || isCut || isEnough?.()) {
      if (isCut) changeProgress(store, channelId, { cutAt: load.lastRow });
      else if (page.ok && page.isLast) endLoad(reader);
      await keep();
      return { ok: page.ok, error: page.error, isCut: !page.isLast, lastRow: load.lastRow };
    }
    onPage?.();
    if (Date.now() - stored.at > STORE_INTERVAL_MS) await keep();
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

function noteTrouble({ store, channelId, check }: Reader, trouble: string | null): void {
  check();
  store.setState(({ troubles }) => ({
    troubles: {
      ...without(troubles, channelId),
      ...(trouble !== null && { [channelId]: trouble }),
    },
  }));
}

/** Once contacts can be told from strangers, another load shows what they have written. */
async function lookForContacts({ store, channelId, identity, check }: Reader): Promise<void> {
  const hasNewKeys = await fetchMissingKeys(progressOf(store, channelId).strangers);
  check();
  if (hasNewKeys) await pullFeed(store, channelId, identity);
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
    const read = () => inReading(reader, () => readOn(reader, options));
    const pulled = await whileLoading(store, channelId, read).catch((failure: unknown) => {
      noteTrouble(reader, messageOf(failure));
      throw failure;
    });
    noteTrouble(reader, pulled.ok ? null : (pulled.error ?? "refused"));
    await hideDeleted(store, channelId); // what was told at the very end
    if (pulled.ok && !pulled.isCut) await repeatForOwner(store, channelId).catch(() => {});
    if (pulled.ok) void lookForContacts(reader).catch(() => {});
    return pulled;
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

/** A post that the relay has pushed. Gives whether a pull is due: it stands on one that was missed. */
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
    const { posts, isAnyInPlace, hasStrays } = await take(reader, [row]);
    if (isAnyInPlace) await storeProgress(store, channelId);
    reader.check();
    notifyNewPosts(reader, posts, known);
    return hasStrays;
  });
}
