import { parseBlobUri } from "@/crypto/media/blobUri";
import type { SqliteConnection } from "@/platform/sqlite/types";
import type { FeedPost, FeedProgress } from "@/types/feed";
import { idOfPost, inFeedOrder } from "@/utils/feedPosts";
import { parseJson, parseRecord } from "@/utils/json";
import { inTransaction } from "./connection/transaction";
import { withDb } from "./core";
import { decryptSecretOrNull, encryptBody } from "./fieldEnvelope";
import { noteFeedMedia } from "./messages/mediaUses";
import { replaceRow } from "./rows";

/** The newest posts are the last ones. */
export const FEED_MAX_POSTS = 500;

export const NO_PROGRESS: FeedProgress = {
  head: null,
  formerHead: null,
  checkedHead: null,
  checkedAt: 0,
  last: null,
  stray: null,
  harmlessStray: null,
  sent: [],
  strangers: [],
  awaited: [],
  lost: [],
  deleted: [],
  doubtedAt: 0,
};

/**
 * Which posts are stored, by channel: what hasn't changed isn't written again. Without an entry nobody
 * knows.
 */
const storedOn = new WeakMap<SqliteConnection, Map<string, ReadonlySet<FeedPost>>>();

function storedPosts(db: SqliteConnection): Map<string, ReadonlySet<FeedPost>> {
  const stored = storedOn.get(db) ?? new Map<string, ReadonlySet<FeedPost>>();
  storedOn.set(db, stored);
  return stored;
}

async function deletePosts(db: SqliteConnection, channelId: string): Promise<void> {
  storedPosts(db).delete(channelId);
  await db.run("DELETE FROM channel_posts WHERE channel_id = ?", [channelId]);
}

/** Only what is fetched for them: a post could name any file of the phone. */
const blobsOf = (posts: readonly FeedPost[]): string[] =>
  posts.flatMap(({ media }) => (media && parseBlobUri(media.uri) ? [media.uri] : []));

/** A post that is in `posts` as the same object as before stays as it is stored. */
export const saveChannelFeed = (
  channelId: string,
  posts: readonly FeedPost[],
  progress = NO_PROGRESS,
): Promise<void> =>
  withDb(async (db) => {
    const now = new Set(posts.slice(-FEED_MAX_POSTS));
    const before = storedPosts(db).get(channelId);
    await inTransaction(db, async () => {
      if (!before) await deletePosts(db, channelId);
      storedPosts(db).delete(channelId); // until all is written
      for (const post of before ?? []) {
        if (now.has(post)) continue;
        const where = "channel_id = ? AND id = ?";
        await db.run(`DELETE FROM channel_posts WHERE ${where}`, [channelId, post.id]);
      }
      for (const post of now) {
        if (before?.has(post)) continue;
        const post_enc = await encryptBody(JSON.stringify(post));
        await replaceRow(db, "channel_posts", { channel_id: channelId, id: post.id, post_enc });
      }
      await noteFeedMedia(db, channelId, blobsOf(posts)); // older ones are on screen until the app ends
      await replaceRow(db, "channel_feed", {
        channel_id: channelId,
        posts_enc: "",
        updated_at: Date.now(),
        progress: JSON.stringify(progress),
      });
    });
    storedPosts(db).set(channelId, now);
  });

/** Earlier versions kept all posts in one text. */
async function openOlderFeed(channelId: string, sealed: string): Promise<FeedPost[]> {
  const posts = parseJson(await decryptSecretOrNull(sealed));
  if (!Array.isArray(posts)) return [];
  return posts.map((post: FeedPost) => ({ ...post, id: idOfPost(channelId, post) }));
}

/** What can't be read any more is to be loaded anew: there is no head then. */
export const loadChannelFeed = (
  channelId: string,
): Promise<{ posts: FeedPost[]; progress: FeedProgress }> =>
  withDb(async (db) => {
    const feed = await db.first<{ posts_enc: string; progress: string | null }>(
      "SELECT posts_enc, progress FROM channel_feed WHERE channel_id = ?",
      [channelId],
    );
    const stored: Partial<FeedProgress> = parseRecord(feed?.progress) ?? {};
    const progress = { ...NO_PROGRESS, ...stored };
    if (feed?.posts_enc) {
      // Its head was the newest post that this profile could read, which isn't everybody's.
      const posts = await openOlderFeed(channelId, feed.posts_enc);
      return { posts, progress: { ...NO_PROGRESS, sent: progress.sent } };
    }
    const rows = await db.all<{ post_enc: string }>(
      "SELECT post_enc FROM channel_posts WHERE channel_id = ?",
      [channelId],
    );
    const posts: FeedPost[] = [];
    for (const { post_enc } of rows) {
      const post = parseRecord(await decryptSecretOrNull(post_enc));
      if (post) posts.push(post as unknown as FeedPost);
    }
    posts.sort(inFeedOrder);
    if (posts.length < rows.length) {
      const formerHead = progress.head ?? progress.formerHead;
      return { posts, progress: { ...progress, head: null, last: null, formerHead } };
    }
    storedPosts(db).set(channelId, new Set(posts));
    return { posts, progress };
  });

async function deleteFeed(db: SqliteConnection, channelId: string): Promise<void> {
  await deletePosts(db, channelId);
  await noteFeedMedia(db, channelId, []);
  await db.run("DELETE FROM channel_feed WHERE channel_id = ?", [channelId]);
}

/** Another profile may have left a channel, which was this one's too. */
export const keepOnlyChannelFeeds = (channelIds: readonly string[]): Promise<void> =>
  withDb(async (db) => {
    const rows = await db.all<{ channel_id: string }>("SELECT channel_id FROM channel_feed");
    for (const { channel_id: id } of rows) if (!channelIds.includes(id)) await deleteFeed(db, id);
  });

export const deleteChannelFeed = (channelId: string): Promise<void> =>
  withDb((db) => deleteFeed(db, channelId));
