import { buildAndSealPost, encodePostBody } from "@/crypto/channels";
import type { Identity } from "@/crypto/identity";
import { getChannelCEK, getChannelDeliveryToken } from "@/crypto/publicChannelStore";
import { randomUuid } from "@/crypto/uuid";
import { pause } from "@/platform/time/pause";
import { takeTurns } from "@/platform/time/takeTurns";
import type { ChannelPostMedia, FeedPost, SentPost } from "@/types/feed";
import { toB64 } from "@/utils/encoding";
import { inTurn } from "@/utils/inTurn";
import { locks } from "@/utils/locks";
import { isDuress } from "../shownData";
import { changeProgress, goneFrom, ownHead, persistFeed, progressOf } from "./feeds";
import { guardFeed } from "./guards";
import { CHANNEL_GAP, type Pulled, pullFeed } from "./pulls";
import { channelRelay } from "./relay";
import { refuse } from "./results";
import type { ActionsCreator, ChannelActionResult, ChannelsStore } from "./state";

export interface PostingActions {
  /**
   * Ends when the post stands in the channel. `draftId` is for whoever tries a post again later: the
   * same one never appears twice. `isWanted` is asked before each attempt, for the channel is read first.
   * Fails when the relay doesn't answer.
   */
  sendPost(
    channelId: string,
    text: string,
    identity: Identity,
    senderName?: string | null,
    media?: ChannelPostMedia | null,
    draftId?: string,
    isWanted?: () => Promise<boolean>,
  ): Promise<ChannelActionResult>;
  /** An own post that the relay has lost. */
  sendAgain(channelId: string, post: FeedPost, identity: Identity): Promise<ChannelActionResult>;
}

/** Others may post at the same moment; then one of them gets through, and the rest try again. */
const MAX_ATTEMPTS = 20;
/** After so many they get out of each other's way. */
const CALM_ATTEMPTS = 3;
const MAX_PAUSE_MS = 400;
/** Of one attempt. */
const MAX_COPIES = 64;
const MAX_COPIES_BYTES = 1 << 20;
const MAX_REMEMBERED = 50;
/** Of one post: those of earlier attempts have been looked for. */
const MAX_HASHES = 2 * MAX_COPIES;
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
  /** The relay is said to have lost it: its key is its id. */
  isLost: boolean;
  cek: Uint8Array;
  token: string;
  isWanted?: () => Promise<boolean>;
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

/**
 * One alone may never meet its number while somebody posts rubbish all the time. Others who post in earnest
 * move the head: then the next attempt is a first one again, or all their copies would be rubbish, too.
 */
const copiesAfter = (vainAttempts: number): number =>
  vainAttempts < CALM_ATTEMPTS ? 1 : Math.min(4 ** (vainAttempts - CALM_ATTEMPTS + 1), MAX_COPIES);

/**
 * On top of the head, as the relay's next row. Of several copies each takes a number itself, so they carry
 * every second one: then one of them meets its own, however many rows have come in between.
 */
async function buildCopies(sending: Sending, ts: number, lastRow: number, copies: number) {
  const { store, channelId, identity, body, cek } = sending;
  const { orvelId: from, signingSecretKey } = identity;
  const postHash = ownHead(store, channelId)?.postHash ?? NO_HASH;
  const build = (seqNum: number) =>
    buildAndSealPost(channelId, { from, body, ts }, { seqNum, postHash }, signingSecretKey, cek);
  const turns = takeTurns();
  const first = build(lastRow);
  const posts = [first];
  const most = Math.min(copies, Math.floor(MAX_COPIES_BYTES / first.wire.ciphertext.length));
  while (posts.length < most) {
    await turns();
    posts.push(build(lastRow + 2 * posts.length));
  }
  return posts;
}

/** Single copies may be refused, or get no answer. */
async function send(
  sending: Sending,
  lastRow: number,
  copies: number,
): Promise<ChannelActionResult> {
  const { store, channelId, key, token, check } = sending;
  const { ts = Date.now(), postHashes = [] } = findSent(sending) ?? {};
  const posts = await buildCopies(sending, ts, lastRow, copies);
  check();
  // Written down before they leave: the app may end before an answer comes.
  const built = posts.map(({ postHash }) => toB64(postHash));
  const hashes = [...new Set([...postHashes, ...built])].slice(-MAX_HASHES);
  await remember(store, channelId, { key, ts, postHashes: hashes, hasArrived: false });
  check();
  const { pubchannelPost } = channelRelay();
  const answers = await Promise.allSettled(
    posts.map(({ wire }) => pubchannelPost(channelId, wire, token)),
  );
  const given = answers.flatMap((one) => (one.status === "fulfilled" ? [one.value] : []));
  if (given.some(({ ok }) => ok)) return { ok: true };
  for (const one of answers) if (one.status === "rejected") throw one.reason;
  return refuse(given[0]?.error);
}

/** The relay numbers posts as they come: only the next load tells whether this one has its place. */
async function sendUntilArrived(sending: Sending): Promise<ChannelActionResult> {
  const { store, channelId, identity, key, isLost, isWanted, check } = sending;
  let failure: unknown = null;
  let cuts = 0;
  let isGuess = false;
  /** With the head where it is now. */
  let vainAttempts = 0;
  let headBefore: string | null = null;
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    if (attempt > CALM_ATTEMPTS) await pause(Math.random() * MAX_PAUSE_MS);
    const isFirst = attempt === 0;
    const mayGuess = isFirst && !isLost;
    const pulled: Pulled | null = await pullFeed(store, channelId, identity, {
      isBeforePost: isFirst,
      maxUselessPages: mayGuess ? MAX_USELESS_PAGES : undefined,
      isEnough: () => hasArrived(sending),
      isAtHead: isGuess,
      endsNearEnd: !isFirst,
    }).catch((error: unknown) => {
      throw failure ?? error;
    });
    check();
    if (!pulled?.ok) return refuse(pulled ? pulled.error : "not_subscribed");
    if (hasArrived(sending)) return { ok: true };
    if (failure) throw failure;
    isGuess = pulled.isCut && mayGuess;
    if (pulled.isCut && !isGuess) {
      if (++cuts < MAX_CUTS) continue;
      break;
    }
    if (isLost && !goneFrom(store, channelId).has(key)) return { ok: true };
    if (pulled.hasGap) return refuse(CHANNEL_GAP);
    if (isWanted && !(await isWanted())) return refuse("withdrawn");
    try {
      const { head } = progressOf(store, channelId);
      if (head && head.postHashB64 !== headBefore) vainAttempts = 0;
      headBefore = head?.postHashB64 ?? null;
      const lastRow = isGuess ? (head?.seqNum ?? -1) : pulled.lastRow;
      const answer = await send(sending, lastRow, copiesAfter(vainAttempts++));
      if (!answer.ok) return answer;
    } catch (error) {
      failure = error; // it may have arrived all the same
    }
    check();
  }
  return refuse("channel_busy");
}

export const postingActions: ActionsCreator<PostingActions> = (_, __, store) => ({
  sendPost: async (channelId, text, identity, senderName, media, draftId, isWanted) => {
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
      const isLost = goneFrom(store, channelId).has(key);
      const post = { body, key, isLost, isWanted };
      return sendUntilArrived({ ...post, store, channelId, identity, cek, token, check });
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
