import { hook } from "@/runtime/hook";
import type { PostWire } from "@/types/channel";
import type { FeedPost } from "@/types/feed";

/** What the channels ask of the engine and of notifications, which are built on top of them. */

interface Answer {
  ok: boolean;
  /** The relay's reason, if it gives one. */
  error?: string;
}

/** An application as the owner sees it. */
export interface PendingJoin {
  /** Base64 of the key that the answer is sealed for. */
  joinEpk: string;
  createdAt: number;
}

type InChannel<Fields> = { channelId: string } & Fields;

/** Pushed by the relay: nothing of it has been checked. */
export interface ChannelEvents {
  "pubchannel:msg": InChannel<{ seqNum: unknown; ciphertext: unknown; nonce: unknown }>;
  "pubchannel:delete": InChannel<{ seqNum: unknown; sig: unknown }>;
  "pubchannel:ban": InChannel<{ banRecord: unknown; banSig: unknown }>;
  "pubchannel:tombstone": InChannel<{ ts: unknown; sig: unknown }>;
}

type Subscribe<Event extends keyof ChannelEvents> = (
  handler: (event: ChannelEvents[Event]) => void,
) => () => void;

/** The requests fail when no answer comes. */
export interface ChannelRelay {
  /**
   * Waits as each request does, and fails for another profile. It comes before a lock is taken that others
   * need, and before something is signed with its time.
   */
  reach(): Promise<void>;
  pubchannelJoin(
    channelId: string,
    deliveryToken: string,
  ): Promise<Answer & { contentKeyEnvelope?: string; manifest?: string }>;
  pubchannelApply(channelId: string, joinEpk: string): Promise<Answer>;
  pubchannelPost(channelId: string, post: PostWire, deliveryToken: string): Promise<Answer>;
  pubchannelPull(channelId: string, sinceSeqNum: number): Promise<Answer & { posts?: unknown[] }>;
  pubchannelDelete(channelId: string, seqNum: number, sig: string): Promise<Answer>;
  pubchannelBan(channelId: string, banRecord: string, banSig: string): Promise<Answer>;
  pubchannelPending(
    channelId: string,
    ts: number,
    sig: string,
  ): Promise<Answer & { pending?: PendingJoin[] }>;
  pubchannelApprove(
    channelId: string,
    joinEpk: string,
    envelope: string,
    ts: number,
    sig: string,
  ): Promise<Answer>;
  pubchannelCheckApproval(
    channelId: string,
    joinEpk: string,
  ): Promise<Answer & { status?: string; envelope?: string }>;
  pubchannelTombstone(channelId: string, ts: number, sig: string): Promise<Answer>;
  onPubchannelMsg: Subscribe<"pubchannel:msg">;
  onPubchannelDelete: Subscribe<"pubchannel:delete">;
  onPubchannelBan: Subscribe<"pubchannel:ban">;
  onPubchannelTombstone: Subscribe<"pubchannel:tombstone">;
  /** Each time that the relay has let the identity in. */
  onLogin(handler: () => void): () => void;
}

export const channelRelay = hook<() => ChannelRelay>(() => {
  throw new Error("socket_unavailable");
});

/** Notifications of posts that are read, or gone: those of the channel, unless some posts are named. */
export const withdrawNotifications = hook<(channelId: string, postIds?: readonly string[]) => void>(
  () => {},
);

/** New posts by others, oldest first. Doesn't wait, and never fails. */
export const notifyOfPosts = hook<
  (channelId: string, channelName: string, posts: readonly FeedPost[]) => void
>(() => {});
