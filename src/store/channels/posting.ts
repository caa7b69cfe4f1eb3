import { buildAndSealPost, encodePostBody } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { sha256 } from "@/crypto/primitives";
import {
  getChannelCEK,
  getChannelDeliveryToken,
  isChannelOwned,
} from "@/crypto/publicChannelStore";
import type { ChannelPostMedia, SentPost } from "@/types/feed";
import { toB64, utf8 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { pause } from "@/utils/pause";
import { isDuress } from "../shownData";
import { ownHead, persistFeed, progressOf } from "./feeds";
import { guardFeed } from "./guards";
import { pullFeed } from "./pulls";
import { channelRelay } from "./relay";
import { refuse } from "./results";
import type { ActionsCreator, ChannelActionResult, ChannelsStore } from "./state";

export interface PostingActions {
  /**
   * Ends when the post stands in the channel. `attemptId` is for whoever tries a post again later:
   * the same one never appears twice. Fails when the relay doesn't answer.
   */
  sendPost(
    channelId: string,
    text: string,
    identity: Identity,
    senderName?: string | null,
    media?: ChannelPostMedia | null,
    attemptId?: string,
  ): Promise<ChannelActionResult>;
}

/** Others may post at the same moment; then one of them gets through, and the rest try again. */
const MAX_ATTEMPTS = 20;
/** After so many they get out of each other's way. */
const CALM_ATTEMPTS = 3;
const MAX_PAUSE_MS = 400;
/** For so long the same text is the same post, when nobody knew whether it had arrived. */
const SAME_TEXT_MS = 60 * 60_000;
const MAX_REMEMBERED = 50;

const NO_HASH = new Uint8Array(32);

interface Sending {
  store: ChannelsStore;
  channelId: string;
  identity: Identity;
  body: string;
  /** The same one when the post is tried again later. */
  key: string;
  /** Else the same text may be written again on purpose. */
  hasOwnId: boolean;
  cek: Uint8Array;
  token: string;
  check(): void;
}

const findSent = ({ store, channelId, key }: Sending): SentPost | undefined =>
  progressOf(store, channelId).sent.find((one) => one.key === key);

/** `next` takes the place of what is remembered of the post. */
function remember({ store, channelId, key }: Sending, next: readonly SentPost[]): Promise<void> {
  const before = progressOf(store, channelId);
  const others = before.sent.filter((one) => one.key !== key).slice(1 - MAX_REMEMBERED);
  store.setState(({ progress }) => ({
    progress: { ...progress, [channelId]: { ...before, sent: [...others, ...next] } },
  }));
  return persistFeed(store, channelId);
}

/** Whether an earlier try stands in the channel after all. */
async function hasArrived(sending: Sending): Promise<boolean> {
  const sent = findSent(sending);
  if (!sent || sending.hasOwnId) return sent?.hasArrived ?? false;
  const isOther = Date.now() - sent.sentAt > SAME_TEXT_MS;
  if (isOther || sent.hasArrived) await remember(sending, []);
  return sent.hasArrived && !isOther;
}

/** As the relay's next one, on the newest post that this profile has read. */
async function send(sending: Sending, lastRow: number): Promise<ChannelActionResult> {
  const { store, channelId, identity, body, key, cek, token, check } = sending;
  const postHash = ownHead(store, channelId)?.postHash ?? NO_HASH;
  const built = buildAndSealPost(
    channelId,
    { from: identity.orvelId, body, ts: Date.now() },
    lastRow < 0 ? null : { seqNum: lastRow, postHash },
    identity.signingSecretKey,
    cek,
  );
  // Written down before it leaves: the app may end before an answer comes.
  const postHashes = [...(findSent(sending)?.postHashes ?? []), toB64(built.postHash)];
  await remember(sending, [{ key, postHashes, sentAt: Date.now(), hasArrived: false }]);
  check();
  const { ok, error } = await channelRelay().pubchannelPost(channelId, built.wire, token);
  return ok ? { ok } : refuse(error);
}

/** The relay numbers posts as they come: only the next pull tells whether this one has its place. */
async function sendUntilArrived(sending: Sending, isOwner: boolean): Promise<ChannelActionResult> {
  const { store, channelId, identity, check } = sending;
  let failure: unknown = null;
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    if (attempt > CALM_ATTEMPTS) await pause(Math.random() * MAX_PAUSE_MS);
    const pulled = await pullFeed(store, channelId, identity).catch((error: unknown) => {
      throw failure ?? error;
    });
    check();
    if (!pulled?.ok) return refuse(pulled ? pulled.error : "not_subscribed");
    if (await hasArrived(sending)) return { ok: true };
    if (failure) throw failure;
    // Whoever has read the stranger's post would never see one that passes it over.
    if (pulled.isFollowedByStranger && !isOwner) return refuse("unknown_author");
    try {
      const answer = await send(sending, pulled.lastRow);
      if (!answer.ok) return answer;
    } catch (error) {
      failure = error; // it may have arrived all the same
    }
    check();
  }
  return refuse("channel_busy");
}

export const postingActions: ActionsCreator<PostingActions> = (_, __, store) => ({
  sendPost: async (channelId, text, identity, senderName, media, attemptId) => {
    if (isDuress()) return refuse("not_subscribed");
    const check = guardFeed(channelId);
    return inTurn(locks.postsTo(channelId), async () => {
      check();
      const cek = await getChannelCEK(channelId);
      if (!cek) return refuse("not_subscribed");
      const token = await getChannelDeliveryToken(channelId);
      if (!token) return refuse("no_delivery_token");
      const isOwner = await isChannelOwned(channelId);
      check();
      const body = encodePostBody(text, senderName, media);
      const key = attemptId ?? toB64(sha256(utf8(body)));
      const post = { body, key, hasOwnId: attemptId !== undefined };
      const sending = { ...post, store, channelId, identity, cek, token, check };
      return sendUntilArrived(sending, isOwner);
    });
  },
});
