import type { FeedPost } from "@/types/feed";
import { parseJson } from "@/utils/json";
import { withDb } from "./core";
import { decryptSecretOrNull, encryptBody } from "./fieldEnvelope";
import { replaceRow } from "./rows";

/** The newest posts are the last ones. */
const FEED_MAX_POSTS = 500;

export const saveChannelFeed = (channelId: string, posts: readonly FeedPost[]): Promise<void> =>
  withDb(async (db) =>
    replaceRow(db, "channel_feed", {
      channel_id: channelId,
      posts_enc: await encryptBody(JSON.stringify(posts.slice(-FEED_MAX_POSTS))),
      updated_at: Date.now(),
    }),
  );

export const loadChannelFeed = (channelId: string): Promise<FeedPost[]> =>
  withDb(async (db) => {
    const row = await db.first<{ posts_enc: string }>(
      "SELECT posts_enc FROM channel_feed WHERE channel_id = ?",
      [channelId],
    );
    const posts = row && parseJson(await decryptSecretOrNull(row.posts_enc));
    return Array.isArray(posts) ? posts : [];
  });

export const deleteChannelFeed = (channelId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM channel_feed WHERE channel_id = ?", [channelId]);
  });
