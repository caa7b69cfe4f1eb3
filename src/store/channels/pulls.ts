import { carriesItsNumber } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import type { PostRow } from "@/types/channel";
import type { FeedPost } from "@/types/feed";
import { messageOf } from "@/utils/messageOf";
import { without } from "@/utils/without";
import { hideDeleted, progressOf, storeProgress } from "./feeds";
import { listenToOwner } from "./ownerEvents";
import { beginLoad, type LoadOptions, readPage } from "./pages";
import { inReading, notifyNewPosts, openReader, type Reader, take } from "./reading";
import { channelRelay } from "./relay";
import { repeatForOwner } from "./repeating";
import { fetchMissingKeys } from "./signers";
import type { ChannelsStore } from "./state";
import { toldDeletions } from "./told";

/** While page after page comes. Storing takes longer than checking them. */
const STORE_INTERVAL_MS = 1_000;
/** A relay may always have one more row. */
const MAX_USELESS_PAGES = 20;

/** As a trouble, and as a reason why nobody can post. */
export const CHANNEL_GAP = "channel_gap";

export interface Pulled {
  /** False: the relay has refused, and says why if it does. */
  ok: boolean;
  error?: string;
  /** There is more, which hasn't been looked at. */
  isCut: boolean;
  /** The channel's last row, whether it stands in its place or not; -1 for none. */
  lastRow: number;
  /** The relay has later ones, but has lost what comes between. */
  hasGap: boolean;
}

interface PullOptions extends LoadOptions {
  onPage?: () => void;
  /** In a row, with nothing in its place. */
  maxUselessPages?: number;
  /** Asked after each page. */
  isEnough?: () => boolean;
  /** Others may post faster than pages come. */
  endsNearEnd?: boolean;
}

/** Until their first loads are over. History is no news. */
const newChannels = new Set<string>();

/** Page after page, until the relay has no more, or nothing that belongs to the chain. */
async function readOn(reader: Reader, options: PullOptions): Promise<Pulled> {
  const { store, channelId, check } = reader;
  const { onPage, maxUselessPages = MAX_USELESS_PAGES, isEnough } = options;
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
  const load = beginLoad(reader, options);
  for (;;) {
    const page = await readPage(reader, load).catch(async (failure) => {
      check();
      // They are of the relay's posts, which may be others than those here. The next load hears them again.
      toldDeletions(channelId).clear();
      await keep();
      throw failure;
    });
    news.push(...page.posts);
    const isUseless = load.uselessPages > 0;
    const isEnd = page.isLast || (options.endsNearEnd && isUseless && page.isShort);
    if (isEnd || load.uselessPages >= maxUselessPages || isEnough?.()) {
      await keep();
      const { ok, error, hasGap } = page;
      return { ok, error, isCut: !isEnd, lastRow: load.lastRow, hasGap };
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
  let stopListening = () => {};
  try {
    const read = async () => {
      await channelRelay().reach(); // side by side: without a network each would wait for the others, too
      // The relay tells what the owner has done while the user was away.
      stopListening = listenToOwner(store, identity, channelId);
      return inReading(reader, () => readOn(reader, options));
    };
    const pulled = await whileLoading(store, channelId, read).catch((failure: unknown) => {
      noteTrouble(reader, messageOf(failure));
      throw failure;
    });
    const { ok, error = "refused", hasGap } = pulled;
    noteTrouble(reader, ok ? (hasGap ? CHANNEL_GAP : null) : error);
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
    const { head, last } = progressOf(store, channelId);
    const lastRow = Math.max(head?.seqNum ?? -1, last?.seqNum ?? -1);
    // Several posts can name the head. The first one counts, and it may be among those that were missed.
    if (row.seqNum > lastRow + 1) return carriesItsNumber(row, reader.cek);
    const { posts, isAnyInPlace, stray } = await take(reader, [row]);
    if (isAnyInPlace) await storeProgress(store, channelId);
    reader.check();
    notifyNewPosts(reader, posts, known);
    return stray !== null;
  });
}
