import type { FeedPost } from "@/types/feed";

/** Another post can get the number of one that the relay has lost. */
export const idOfPost = (
  channelId: string,
  { seqNum, ts, from }: Pick<FeedPost, "seqNum" | "ts" | "from">,
): string => `${channelId}:${seqNum}:${ts}:${from}`;

export const inFeedOrder = (a: FeedPost, b: FeedPost): number => a.seqNum - b.seqNum || a.ts - b.ts;
