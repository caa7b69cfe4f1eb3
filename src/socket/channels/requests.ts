import { guardProfile } from "@/db/local";
import { homeRelayBaseUrl } from "@/net/homeRelay";
import { awaitTorFor } from "@/net/relayFetch";
import { withTimeLimit } from "@/platform/time/timeLimit";
import type { ChannelEvents, ChannelRelay, PendingJoin } from "@/store/channels/relay";
import { isNumber, isRecord, isText } from "@/utils/json";
import {
  ACK_TIMEOUT_MS,
  getSocket,
  isConnected,
  nextLogin,
  onLogin,
  parseRelayAnswer,
  type RelayAnswer,
} from "../relaySocket";

/** A page of posts has up to 290 KB: on a slow line they take their time. */
const PAGE_LIMIT_MS = 60_000;
/** Once Tor is on. */
const LOGIN_LIMIT_MS = 20_000;

const textOr = (value: unknown): string | undefined => (isText(value) ? value : undefined);

/**
 * Gives whether the relay has let the identity in, at last: it answers nothing before. Who opens a channel
 * as soon as the app is open is faster than Tor.
 */
async function untilLogin(): Promise<boolean> {
  const relay = homeRelayBaseUrl();
  try {
    if (!(await awaitTorFor(relay))) return false;
    if (!isConnected()) await withTimeLimit(LOGIN_LIMIT_MS, "offline", nextLogin);
    return homeRelayBaseUrl() === relay; // the user may have moved, and it has other channels
  } catch {
    return false;
  }
}

/** Fails with the event's name and "_timeout" or "_no_ack", or with "socket_unavailable". */
async function request(
  event: string,
  payload: object,
  { mayWait = true, limitMs = ACK_TIMEOUT_MS } = {},
): Promise<RelayAnswer> {
  if (!isConnected()) {
    const checkProfile = guardProfile();
    if (!(mayWait && (await untilLogin()))) throw new Error(`${event}_timeout`);
    checkProfile();
  }
  const socket = getSocket();
  if (!socket) throw new Error("socket_unavailable");
  return new Promise((resolve, reject) => {
    socket.timeout(limitMs).emit(event, payload, (error, answer) => {
      const parsed = parseRelayAnswer(answer);
      if (error) reject(new Error(`${event}_timeout`));
      else if (!parsed) reject(new Error(`${event}_no_ack`));
      else resolve(parsed);
    });
  });
}

/** On the present socket alone: without one the handler is never called. */
function subscribe<Event extends keyof ChannelEvents>(
  event: Event,
  handler: (payload: ChannelEvents[Event]) => void,
): () => void {
  const socket = getSocket();
  if (!socket) return () => {};
  const take = (payload: unknown) => {
    if (isRecord(payload) && isText(payload.channelId)) handler(payload as ChannelEvents[Event]);
  };
  socket.on(event, take);
  return () => void socket.off(event, take);
}

const isPendingJoin = (value: unknown): value is PendingJoin =>
  isRecord(value) && isText(value.joinEpk) && isNumber(value.createdAt);

const listOf = (value: unknown): unknown[] | undefined =>
  Array.isArray(value) ? value : undefined;

/** The part of public channels in the protocol of the relay's socket. */
export const channelRequests: ChannelRelay = {
  async reach() {
    const checkProfile = guardProfile();
    const isReached = isConnected() || (await untilLogin());
    checkProfile();
    if (!isReached) throw new Error("offline");
  },
  async pubchannelJoin(channelId, deliveryToken) {
    const answer = await request("pubchannel:join", { channelId, deliveryToken });
    const { contentKeyEnvelope, manifest } = answer;
    return {
      ...answer,
      contentKeyEnvelope: textOr(contentKeyEnvelope),
      manifest: textOr(manifest),
    };
  },
  pubchannelApply: (channelId, joinEpk) => request("pubchannel:apply", { channelId, joinEpk }),
  pubchannelPost: (channelId, { ciphertext, nonce }, deliveryToken) =>
    request("pubchannel:msg", { channelId, ciphertext, nonce, deliveryToken }),
  async pubchannelPull(channelId, sinceSeqNum) {
    const place = { channelId, sinceSeqNum };
    const answer = await request("pubchannel:pull", place, { limitMs: PAGE_LIMIT_MS });
    return { ...answer, posts: listOf(answer.posts) };
  },
  // A relay that was away may have gone back, and given the number to another post.
  pubchannelDelete: (channelId, seqNum, sig) =>
    request("pubchannel:delete", { channelId, seqNum, sig }, { mayWait: false }),
  pubchannelBan: (channelId, banRecord, banSig) =>
    request("pubchannel:ban", { channelId, banRecord, banSig }),
  async pubchannelPending(channelId, ts, sig) {
    const answer = await request("pubchannel:pending", { channelId, ts, sig });
    return { ...answer, pending: listOf(answer.pending)?.filter(isPendingJoin) };
  },
  pubchannelApprove: (channelId, joinEpk, envelope, ts, sig) =>
    request("pubchannel:approve", { channelId, joinEpk, envelope, ts, sig }),
  async pubchannelCheckApproval(channelId, joinEpk) {
    const answer = await request("pubchannel:check_approval", { channelId, joinEpk });
    return { ...answer, status: textOr(answer.status), envelope: textOr(answer.envelope) };
  },
  pubchannelTombstone: (channelId, ts, sig) =>
    request("pubchannel:tombstone", { channelId, ts, sig }),
  onPubchannelMsg: (handler) => subscribe("pubchannel:msg", handler),
  onPubchannelDelete: (handler) => subscribe("pubchannel:delete", handler),
  onPubchannelBan: (handler) => subscribe("pubchannel:ban", handler),
  onPubchannelTombstone: (handler) => subscribe("pubchannel:tombstone", handler),
  onLogin,
};
