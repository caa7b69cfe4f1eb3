import { buildAndSealPost, encodePostBody } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import {
  getChannelCEK,
  getChannelDeliveryToken,
  isChannelOwned,
} from "@/crypto/publicChannelStore";
import { randomUuid } from "@/crypto/uuid";
import type { ChannelPostMedia, SentPost } from "@/types/feed";
import { toB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { pause } from "@/utils/pause";
import { isDuress } from "../shownData";
import { ownHead, persistFeed, progressOf } from "./feeds";
import { guardFeed } from "./guards";
import { type Pulled, pullFeed } from "./pulls";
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
}

/** Others may post at the same moment; then one of them gets through, and the rest try again. */
const MAX_ATTEMPTS = 20;
/** After so many they get out of each other's way. */
const CALM_ATTEMPTS = 3;
const MAX_PAUSE_MS = 400;
const MAX_REMEMBERED = 50;
/** Then the first try goes out: the relay may go on and on. Else the next one gets to the end. */
const MAX_USELESS_PAGES = 3;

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
function remember({ store, channelId, key }: Sending, sent: SentPost): Promise<void> {
  const before = progressOf(store, channelId);
  const others = before.sent.filter((one) => one.key !== key).slice(1 - MAX_REMEMBERED);
  store.setState(({ progress }) => ({
    progress: { ...progress, [channelId]: { ...before, sent: [...others, sent] } },
  }));
  return persistFeed(store, channelId);
}

/** Whether an earlier try stands in the channel after all. */
const hasArrived = (sending: Sending): boolean => findSent(sending)?.hasArrived ?? false;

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
  await remember(sending, { key, postHashes, hasArrived: false });
  check();
  const { ok, error } = await channelRelay().pubchannelPost(channelId, built.wire, token);
  return ok ? { ok } : refuse(error);
}

/** The relay numbers posts as they come: only the next pull tells whether this one has its place. */
async function sendUntilArrived(sending: Sending, isOwner: boolean): Promise<ChannelActionResult> {
  const { store, channelId, identity, check } = sending;
  let failure: unknown = null;
  /** Where to look for it; an earlier try may stand anywhere after the head. */
  let after = findSent(sending) ? -1 : undefined;
  let wasCut = false;
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    if (attempt > CALM_ATTEMPTS) await pause(Math.random() * MAX_PAUSE_MS);
    const pulled: Pulled | null = await pullFeed(store, channelId, identity, {
      after,
      maxUselessPages: attempt === 0 ? MAX_USELESS_PAGES : undefined,
      isEnough: wasCut ? () => hasArrived(sending) : undefined,
    }).catch((error: unknown) => {
      throw failure ?? error;
    });
    check();
    if (!pulled?.ok) return refuse(pulled ? pulled.error : "not_subscribed");
    if (hasArrived(sending)) return { ok: true };
    if (failure) throw failure;
    if (wasCut && pulled.isCut) break;
    wasCut = pulled.isCut;
    after = pulled.isWhole ? undefined : pulled.lastRow;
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
  sendPost: async (channelId, text, identity, senderName, media, draftId) => {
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
      const key = draftId ?? randomUuid();
      const sending = { body, key, store, channelId, identity, cek, token, check };
      return sendUntilArrived(sending, isOwner);
    });
  },
});
