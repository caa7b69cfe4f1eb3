import type { FeedPost, FeedProgress } from "@/types/feed";
import { parseJson, parseRecord } from "@/utils/json";
import { withDb } from "./core";
import { decryptSecretOrNull, encryptBody } from "./fieldEnvelope";
import { replaceRow } from "./rows";

/** The newest posts are the last ones. */
const FEED_MAX_POSTS = 500;

export const NO_PROGRESS: FeedProgress = { head: null, sent: [] };

export const saveChannelFeed = (
  channelId: string,
  posts: readonly FeedPost[],
  progress = NO_PROGRESS,
): Promise<void> =>
  withDb(async (db) =>
    replaceRow(db, "channel_feed", {
      channel_id: channelId,
      posts_enc: await encryptBody(JSON.stringify(posts.slice(-FEED_MAX_POSTS))),
      updated_at: Date.now(),
      progress: JSON.stringify(progress),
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

export const loadChannelProgress = (channelId: string): Promise<FeedProgress> =>
  withDb(async (db) => {
    const row = await db.first<{ progress: string | null }>(
      "SELECT progress FROM channel_feed WHERE channel_id = ?",
      [channelId],
    );
    return { ...NO_PROGRESS, ...parseRecord(row?.progress) };
  });

/** Another profile may have left a channel, which was this one's too. */
export const keepOnlyChannelFeeds = (channelIds: readonly string[]): Promise<void> =>
  withDb(async (db) => {
    const rows = await db.all<{ channel_id: string }>("SELECT channel_id FROM channel_feed");
    for (const { channel_id: id } of rows) {
      if (!channelIds.includes(id)) {
        await db.run("DELETE FROM channel_feed WHERE channel_id = ?", [id]);
      }
    }
  });

export const deleteChannelFeed = (channelId: string): Promise<void> =>
  withDb(async (db) => {
    await db.run("DELETE FROM channel_feed WHERE channel_id = ?", [channelId]);
  });
