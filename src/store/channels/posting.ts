import { buildAndSealPost, encodePostBody } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { getChannelCEK, getChannelDeliveryToken } from "@/crypto/publicChannelStore";
import { randomUuid } from "@/crypto/uuid";
import type { ChannelPostMedia, FeedPost, SentPost } from "@/types/feed";
import { toB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { pause } from "@/utils/pause";
import { isDuress } from "../shownData";
import { changeProgress, ownHead, persistFeed, progressOf } from "./feeds";
import { guardFeed } from "./guards";
import { pullFeed } from "./pulls";
import { channelRelay } from "./relay";
import { refuse } from "./results";
import type { ActionsCreator, ChannelActionResult, ChannelsStore } from "./state";

export interface PostingActions {
  /**
   * Ends when the post stands in the channel. `draftId` is for whoever tries a post again later: the
   * same one never appears twice. Fails when the relay doesn't answer.
   */
  sendPost(
    channelId: string,
    text: string,
    identity: Identity,
    senderName?: string | null,
    media?: ChannelPostMedia | null,
    draftId?: string,
  ): Promise<ChannelActionResult>;
  /** An own post that the relay has lost. */
  sendAgain(channelId: string, post: FeedPost, identity: Identity): Promise<ChannelActionResult>;
}

/** Others may post at the same moment; then one of them gets through, and the rest try again. */
const MAX_ATTEMPTS = 20;
/** After so many they get out of each other's way. */
const CALM_ATTEMPTS = 3;
const MAX_PAUSE_MS = 400;
const MAX_REMEMBERED = 50;
/** Then the first try goes out: the relay may go on and on. The next ones look for its end. */
const MAX_USELESS_PAGES = 3;
/** Loads that don't get there. */
const MAX_CUTS = 5;

const NO_HASH = new Uint8Array(32);

interface Sending {
  store: ChannelsStore;
  channelId: string;
  identity: Identity;
  body: string;
  /** The same one when the post is tried again later. */
  key: string;
  cek: Uint8Array;
  token: string;
  check(): void;
}

const findSent = ({ store, channelId, key }: Sending): SentPost | undefined =>
  progressOf(store, channelId).sent.find((one) => one.key === key);

/** Takes the place of what was remembered of the post. */
function remember(store: ChannelsStore, channelId: string, sent: SentPost): Promise<void> {
  const others = progressOf(store, channelId).sent.filter((one) => one.key !== sent.key);
  changeProgress(store, channelId, { sent: [...others.slice(1 - MAX_REMEMBERED), sent] });
  return persistFeed(store, channelId);
}

/** Whether one of the tries stands in the channel. */
const hasArrived = (sending: Sending): boolean => findSent(sending)?.hasArrived ?? false;

/** On top of the head, as the relay's next one. */
async function send(sending: Sending, lastRow: number): Promise<ChannelActionResult> {
  const { store, channelId, identity, body, key, cek, token, check } = sending;
  const { ts = Date.now(), postHashes = [] } = findSent(sending) ?? {};
  const postHash = ownHead(store, channelId)?.postHash ?? NO_HASH;
  const built = buildAndSealPost(
    channelId,
    { from: identity.orvelId, body, ts },
    lastRow < 0 ? null : { seqNum: lastRow, postHash },
    identity.signingSecretKey,
    cek,
  );
  // Written down before it leaves: the app may end before an answer comes.
  const hashes = [...new Set([...postHashes, toB64(built.postHash)])];
  await remember(store, channelId, { key, ts, postHashes: hashes, hasArrived: false });
  check();
  const { ok, error } = await channelRelay().pubchannelPost(channelId, built.wire, token);
  return ok ? { ok } : refuse(error);
}

/** The relay numbers posts as they come: only the next load tells whether this one has its place. */
async function sendUntilArrived(sending: Sending): Promise<ChannelActionResult> {
  const { store, channelId, identity, check } = sending;
  let failure: unknown = null;
  let cuts = 0;
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    if (attempt > CALM_ATTEMPTS) await pause(Math.random() * MAX_PAUSE_MS);
    const isFirst = attempt === 0;
    const pulled = await pullFeed(store, channelId, identity, {
      isBeforePost: isFirst,
      maxUselessPages: isFirst ? MAX_USELESS_PAGES : undefined,
      isEnough: () => hasArrived(sending),
    }).catch((error: unknown) => {
      throw failure ?? error;
    });
    check();
    if (!pulled?.ok) return refuse(pulled ? pulled.error : "not_subscribed");
    if (hasArrived(sending)) return { ok: true };
    if (failure) throw failure;
    if (pulled.isCut && !isFirst) {
      if (++cuts < MAX_CUTS) continue;
      break;
    }
    const head = progressOf(store, channelId).head?.seqNum ?? -1;
    changeProgress(store, channelId, { cutAt: null });
    try {
      const answer = await send(sending, pulled.isCut ? head : pulled.lastRow);
      if (!answer.ok) return answer;
    } catch (error) {
      failure = error; // it may have arrived all the same
    }
    check();
  }
  return refuse("channel_busy");
}

export const postingActions: ActionsCreator<PostingActions> = (_, __, store) => ({
  sendPost: async (channelId, text, identity, senderName, media, draftId) => {
    if (isDuress()) return refuse("not_subscribed");
    const check = guardFeed(channelId);
    return inTurn(locks.postsTo(channelId), async () => {
      check();
      const cek = await getChannelCEK(channelId);
      if (!cek) return refuse("not_subscribed");
      const token = await getChannelDeliveryToken(channelId);
      if (!token) return refuse("no_delivery_token");
      check();
      const body = encodePostBody(text, senderName, media);
      const key = draftId ?? randomUuid();
      const sending = { body, key, store, channelId, identity, cek, token, check };
      return sendUntilArrived(sending);
    });
  },

  sendAgain: async (channelId, post, identity) => {
    const { id: key, body, senderName, media, ts } = post;
    const isTried = progressOf(store, channelId).sent.some((one) => one.key === key);
    if (!isTried) await remember(store, channelId, { key, ts, postHashes: [], hasArrived: false });
    const { sendPost } = store.getState();
    return sendPost(channelId, body, identity, senderName, media, key);
  },
});
