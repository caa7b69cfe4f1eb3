/*
 * Fills the store's channel lists from what the phone has stored, then asks the network for newer
 * manifests in the background. A call runs the stored read to its end and only starts the refresh,
 * so the lists never wait for the relay. Both halves wait many times, so each takes a removal
 * watch per channel at its start and checks it before showing results. What the store already
 * holds wins over what was read. The set of refreshed channels lives as long as the module and
 * spares a second request until it is cleared.
 */
import { evictChannelAvatar } from "@/api/channelAvatars";
import { getPublicChannelManifest } from "@/api/publicChannels";
import {
  deleteChannel,
  deleteJoinRequest,
  getBannedMembers,
  getChannelCEK,
  getChannelHead,
  getChannelMeta,
  isChannelOwned,
  listChannelIds,
  listJoinRequests,
  saveChannelMeta,
} from "@/crypto/publicChannelStore";
import { keepOnlyChannelFeeds } from "@/db/local";
import { inLanes } from "@/utils/inLanes";
import { isDuress } from "../shownData";
import { entryOf, entryOfMeta, toChannelMeta } from "./entries";
import { guardSteps, watchMode, watchRemoval } from "./guards";
import { newestManifest } from "./manifests";
import {
  type ActionsCreator,
  type ChannelsStore,
  NO_CHANNELS,
  type SubscribedChannel,
} from "./state";

export interface HydrationActions {
  /** Shows what is stored, without the network; new names and pictures follow. */
  hydrateSubscribed(): Promise<void>;
}

/** Each read of the key store has a time limit, and all of them wait for the same thread. */
const READ_LANES = 16;

/**
 * Lanes finish in any order, so results are gathered in a map and then listed in the order of the
 * ids: if b ends before a, the answer is still a, b.
 */
async function readEach<Value>(
  channelIds: readonly string[],
  read: (channelId: string) => Promise<Value>,
): Promise<[channelId: string, Value][]> {
  const found = new Map<string, Value>();
  await inLanes(channelIds, READ_LANES, async (id) => found.set(id, await read(id)));
  // Asks for the key, not the value, so that a read that gave null still counts as a result.
  return channelIds.flatMap((id) => (found.has(id) ? [[id, found.get(id) as Value]] : []));
}

/**
 * A channel counts as stored when it has a content key or is owned. With neither, what is left of
 * it is deleted; without meta it can't be shown yet, and refresh may add it later.
 */
async function storedEntry(channelId: string): Promise<SubscribedChannel | null> {
  const [cek, meta, owned] = await Promise.all([
    getChannelCEK(channelId),
    getChannelMeta(channelId),
    isChannelOwned(channelId),
  ]);
  if (cek || owned) return meta && entryOfMeta(channelId, meta, owned);
  await deleteChannel(channelId).catch(() => {}); // the app has ended in the middle of it
  return null;
}

/**
 * Present entries win and keep their place: [b] with found [a, b] gives [b, a].
 */
const withNew = <Entry extends { channelId: string }>(
  present: readonly Entry[],
  found: readonly Entry[],
): Entry[] => [
  ...present,
  ...found.filter((one) => !present.some(({ channelId }) => channelId === one.channelId)),
];

/**
 * Shows the channels first and the rest in a second update, which alone sets `hydrated`. A read
 * that fails in between leaves it as it was.
 */
async function readStored(store: ChannelsStore): Promise<void> {
  const { getState, setState } = store;
  const step = guardSteps();
  const channelIds = await step(listChannelIds());
  // Taken right after the listing, so a removal during any later read is noticed. An id that
  // wasn't listed has no watch and passes isThere, which is why isJoined asks for the listing too.
  const wasRemoved = new Map(channelIds.map((id) => [id, watchRemoval(id)]));
  const isThere = (id: string) => !wasRemoved.get(id)?.();

  const missing = channelIds.filter(
    (id) => !getState().subscribed.some(({ channelId }) => channelId === id),
  );
  const entries = (await step(readEach(missing, storedEntry))).map(([, entry]) => entry);
  const found = entries.filter((entry) => entry !== null).filter((one) => isThere(one.channelId));
  setState(({ subscribed }) => ({ subscribed: withNew(subscribed, found) }));

  const requests = await step(listJoinRequests());
  const isJoined = (id: string) =>
    (channelIds.includes(id) && isThere(id)) ||
    getState().subscribed.some(({ channelId }) => channelId === id);
  // The app may have ended before this one was deleted. It would bring back a channel that is left.
  for (const { channelId } of requests.filter((one) => isJoined(one.channelId))) {
    await step(deleteJoinRequest(channelId).catch(() => {}));
  }
  const bans = await step(readEach(channelIds, getBannedMembers));
  const heads = await step(readEach(channelIds, getChannelHead));
  const storedBans = bans.filter(([id, members]) => members.length > 0 && isThere(id));
  const storedHeads = heads.flatMap(([id, head]) => (head && isThere(id) ? [[id, head]] : []));
  // The store's own values are spread last: stored bans [x] don't replace [x, y] that came in
  // during the reads. Of a request, the secret half of its key stays out of the store.
  setState((state) => ({
    hydrated: true,
    banned: { ...Object.fromEntries(storedBans), ...state.banned },
    heads: { ...Object.fromEntries(storedHeads), ...state.heads },
    pendingApplications: withNew(
      state.pendingApplications,
      requests
        .filter((one) => !isJoined(one.channelId))
        .map(({ channelId, name, epkB64 }) => ({ channelId, name, epkB64 })),
    ),
  }));
}

/** Those whose manifest has come since the start. */
const refreshed = new Set<string>();

/** A manifest that doesn't come, or fails its checks, changes nothing. */
async function refresh(
  { getState, setState }: ChannelsStore,
  channelId: string,
  wasRemoved: () => boolean,
): Promise<void> {
  const step = guardSteps();
  const find = () => getState().subscribed.find((one) => one.channelId === channelId);
  // Kept as an object, to be compared by identity once the waits are over.
  const before = find();
  const answer = await step(getPublicChannelManifest(channelId));
  // Marked only once an answer has come, so a failed request is tried again by the next run. A
  // manifest that fails its checks is not.
  refreshed.add(channelId);
  if (wasRemoved()) return;
  const manifest = await step(newestManifest(channelId, answer?.signed_manifest_blob));
  if (!manifest) return;
  const entry = entryOf(manifest, await step(isChannelOwned(channelId)));
  const meta = toChannelMeta(entry);
  if (before?.avatarHash && toChannelMeta(before).avatarHash !== meta.avatarHash) {
    await step(evictChannelAvatar(channelId)); // it would be shown as the new one
  }
  if (wasRemoved() || find() !== before) return; // the owner may have changed it here
  // Without an earlier entry, the channel was listed but couldn't be shown from storage, so it is
  // added.
  setState(({ subscribed }) => ({
    subscribed: before
      ? subscribed.map((one) => (one === before ? entry : one))
      : [...subscribed, entry],
  }));
  await saveChannelMeta(channelId, meta);
}

async function refreshAll(store: ChannelsStore): Promise<void> {
  const channelIds = await listChannelIds();
  const watched = channelIds.map((id) => [id, watchRemoval(id)] as const);
  await keepOnlyChannelFeeds(channelIds).catch(() => {});
  const checkable = watched.filter(([id]) => !refreshed.has(id));
  for (const [channelId, wasRemoved] of checkable) {
    // A refresh that duress mode breaks off has its error swallowed below, so the loop has to ask
    // for itself.
    if (isDuress()) return;
    if (!wasRemoved()) await refresh(store, channelId, wasRemoved).catch(() => {});
  }
}

/** All callers share what is running, unless duress mode has come and gone since it began. */
function shared(work: () => Promise<void>): () => Promise<void> {
  let running: { end: Promise<void>; isOfThisMode(): boolean } | null = null;
  return () => {
    if (running?.isOfThisMode()) return running.end;
    const end = work().finally(() => {
      // A run from before duress mode may end after a newer one has begun, and must not clear that
      // one.
      if (running?.end === end) running = null;
    });
    running = { end, isOfThisMode: watchMode() };
    return end;
  };
}

export const hydrationActions: ActionsCreator<HydrationActions> = (set, _, store) => {
  const readOnce = shared(() => readStored(store));
  const refreshOnce = shared(() => refreshAll(store));
  return {
    hydrateSubscribed: async () => {
      // Looks like a finished start with no channels; storage isn't read.
      if (isDuress()) return set({ ...NO_CHANNELS, hydrated: true });
      await readOnce();
      void refreshOnce().catch(() => {});
    },
  };
};

/**
 * The next refresh then asks for every listed channel again.
 */
export const forgetRefreshed = (): void => refreshed.clear();
