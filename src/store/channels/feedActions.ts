import type { Identity } from "@/crypto/identity";
import type { PostRow } from "@/types/channel";
import { inLanes } from "@/utils/inLanes";
import { isText } from "@/utils/json";
import { isDuress } from "../shownData";
import { guardFeed } from "./guards";
import { listenToOwner } from "./ownerEvents";
import { pullFeed, readFeed, takePushed } from "./pulls";
import { type ChannelEvents, channelRelay } from "./relay";
import type { ActionsCreator, ChannelsStore } from "./state";

export interface FeedActions {
  /** Shows what this phone has of it. */
  readFeed(channelId: string, identity: Identity): Promise<void>;
  /**
   * Ends when the relay has no more, or nothing of use for too long: an open feed goes on. Fails when the
   * relay doesn't answer.
   */
  loadFeed(channelId: string, identity: Identity): Promise<void>;
  /** Gives by how many posts the channels went on. Never fails. */
  syncSubscribedForBackground(identity: Identity): Promise<number>;
  /**
   * While a feed is open: takes what the relay pushes, and catches up after each login. Gives what
   * ends it.
   */
  attachLive(identity: Identity, openChannelId?: string): () => void;
}

/** Those on screen: an entry for each time that one was opened. */
const openFeeds = new Set<{ channelId?: string }>();
const isOpen = (channelId: string): boolean =>
  [...openFeeds].some((one) => one.channelId === channelId);

/** One whose relay goes on and on doesn't hold up the others. */
const LOAD_LANES = 4;

const rowOf = ({ seqNum, ciphertext, nonce }: ChannelEvents["pubchannel:msg"]): PostRow | null =>
  Number.isSafeInteger(seqNum) && isText(ciphertext) && isText(nonce)
    ? { seqNum: Number(seqNum), ciphertext, nonce }
    : null;

function listenToPosts(store: ChannelsStore, identity: Identity): () => void {
  /** One pull brings all that was missed until it began. The value: whether something has come since. */
  const catchingUp = new Map<string, boolean>();

  async function catchUp(channelId: string): Promise<void> {
    if (catchingUp.has(channelId)) return void catchingUp.set(channelId, true);
    const { loadFeed } = store.getState();
    try {
      do {
        catchingUp.set(channelId, false);
        await loadFeed(channelId, identity);
      } while (catchingUp.get(channelId));
    } finally {
      catchingUp.delete(channelId);
    }
  }

  async function takePost(event: ChannelEvents["pubchannel:msg"]): Promise<void> {
    const { channelId } = event;
    const row = rowOf(event);
    const isFollowed = store.getState().subscribed.some((one) => one.channelId === channelId);
    if (!row || !isFollowed) return;
    if (await takePushed(store, channelId, identity, row)) await catchUp(channelId);
  }

  return channelRelay().onPubchannelMsg((event) => void takePost(event).catch(() => {}));
}

async function hydrateFirst({ getState }: ChannelsStore): Promise<void> {
  const { hydrated, hydrateSubscribed } = getState();
  if (!hydrated) await hydrateSubscribed().catch(() => {});
}

export const feedActions: ActionsCreator<FeedActions> = (_, get, store) => ({
  readFeed: async (channelId, identity) => {
    if (!isDuress()) await readFeed(store, channelId, identity);
  },

  loadFeed: async (channelId, identity) => {
    if (isDuress()) return;
    const check = guardFeed(channelId);
    // What the relay tells of an owner is checked with the channel's key.
    await hydrateFirst(store);
    do check();
    while ((await pullFeed(store, channelId, identity))?.isCut && isOpen(channelId));
  },

  syncSubscribedForBackground: async (identity) => {
    if (isDuress()) return 0;
    await hydrateFirst(store);
    let count = 0;
    let isRelayGone = false; // the system gives little time, and each channel would wait for it
    await inLanes(get().subscribed, LOAD_LANES, async ({ channelId }) => {
      if (isRelayGone) return;
      try {
        await channelRelay().reach();
      } catch {
        isRelayGone = true;
        return;
      }
      const seqNum = () => get().heads[channelId]?.seqNum ?? -1;
      const before = seqNum();
      await pullFeed(store, channelId, identity).catch(() => {});
      count += Math.max(0, seqNum() - before);
    });
    return count;
  },

  attachLive: (identity, openChannelId) => {
    const open = { channelId: openChannelId };
    openFeeds.add(open);
    let detachers: (() => void)[] = [];
    const detach = () => {
      for (const end of detachers) end();
    };
    const attach = () => {
      detach(); // the socket may be another one
      detachers = [listenToPosts(store, identity), listenToOwner(store, identity, openChannelId)];
    };
    attach();
    const stopFollowing = channelRelay().onLogin(() => {
      attach();
      if (openChannelId)
        void get()
          .loadFeed(openChannelId, identity)
          .catch(() => {});
    });
    return () => {
      openFeeds.delete(open);
      stopFollowing();
      detach();
    };
  },
});
