/*
 * Checks how channel feeds are stored, through the public functions and, where a test needs a
 * damaged or older state, by writing to the tables directly. The tests cover the limit on posts,
 * writing only what changed, reading the older single-text format, and which media files outlive
 * their posts. Most work on slices of one shared list of posts, whose object identity matters when
 * a feed is saved again.
 */
import { expect, test } from "vitest";
import { files } from "@/platform/files";
import type { FeedPost } from "@/types/feed";
import { idOfPost } from "@/utils/feedPosts";
import { mediaDirectory } from "@/utils/mediaPaths";
import {
  deleteChannelFeed,
  deleteExpiredMessages,
  encryptBody,
  keepOnlyChannelFeeds,
  loadChannelFeed,
  NO_PROGRESS,
  saveChannelFeed,
  withDb,
} from "./local";

/**
 * One more than the limit, with seqNum 0 to 500, so that just the post with seqNum 0 falls out.
 * The ids have the form channel:seqNum:ts:sender, such as c:9:1:a.
 */
const posts = Array.from({ length: 501 }, (_, seqNum): FeedPost => {
  const post = { from: "a", body: "b", senderName: null, media: null, ts: 1, seqNum };
  return { ...post, id: idOfPost("c", post) };
});
const head = { seqNum: 500, postHashB64: "AAAA" };
const postsOf = async (channelId: string) => (await loadChannelFeed(channelId)).posts;

test("keeps the newest 500 posts; what can't be read is loaded anew", async () => {
  await saveChannelFeed("c", posts, { ...NO_PROGRESS, head });
  expect(await loadChannelFeed("c")).toEqual({
    posts: posts.slice(1),
    progress: { ...NO_PROGRESS, head },
  });
  await saveChannelFeed("left", posts);
  await keepOnlyChannelFeeds(["c"]);
  expect(await postsOf("left")).toEqual([]);
  // This row still counts but can't be decrypted: 500 rows give 499 posts, and that difference
  // makes loadChannelFeed drop the head.
  await withDb((db) =>
    db.run("UPDATE channel_posts SET post_enc = 'encv1:x' WHERE id = 'c:9:1:a'"),
  );
  const { posts: readable, progress } = await loadChannelFeed("c");
  expect([readable.length, progress.head]).toEqual([499, null]);
});

test("only what has changed is written", async () => {
  await saveChannelFeed("c", posts);
  const read = () =>
    withDb((db) =>
      db.all<{ id: string; post_enc: string }>("SELECT id, post_enc FROM channel_posts"),
    );
  const before = new Map((await read()).map(({ id, post_enc }) => [id, post_enc]));
  const [last] = posts.slice(-1) as [FeedPost];
  const newest = { ...last, seqNum: 501, id: "new" };
  const changed = { ...last, body: "other" };
  // Leaves out seqNum 7 and replaces the last post by one with the same id, which gives 499 + 2 =
  // 501 posts. The cut to 500 drops seqNum 0 again. The replaced post's row survives only because
  // saving deletes old rows before it writes new ones.
  const next = [...posts.filter((post) => post !== last && post.seqNum !== 7), changed, newest];
  await saveChannelFeed("c", next);
  const written = (await read()).filter(({ id, post_enc }) => before.get(id) !== post_enc);
  expect(written.map(({ id }) => id)).toEqual([last.id, "new"]);
  expect(await postsOf("c")).toEqual(next.slice(-500));
});

test("the feed of an earlier version is read, and its chain from the first row", async () => {
  const [first, second] = posts.map((post) => ({ ...post, id: `c:${post.seqNum}` }));
  const posts_enc = await encryptBody(JSON.stringify([first, second]));
  // A filled posts_enc marks the older format. Of its progress only `sent` is carried over; the
  // rest starts from NO_PROGRESS.
  await withDb((db) =>
    db.run("REPLACE INTO channel_feed VALUES ('older', ?, 1, ?)", [
      posts_enc,
      JSON.stringify({ head, sent: [{ key: "k", postHashes: [], hasArrived: true }], passed: {} }),
    ]),
  );
  const { posts: read, progress } = await loadChannelFeed("older");
  expect(read.map(({ id }) => id)).toEqual(["older:0:1:a", "older:1:1:a"]);
  expect(progress).toMatchObject({ head: null, sent: [{ key: "k" }], lost: [] });
  await saveChannelFeed("older", read, { ...progress, head });
  expect(await loadChannelFeed("older")).toEqual({ posts: read, progress: { ...progress, head } });
});

test("pictures go with the posts that show them, and files of the phone that a post names don't", async () => {
  const kept = (name: string) => `${mediaDirectory()}${name}.enc`;
  const other = `${files.cacheDirectory}other.jpg`;
  for (const uri of [kept("a"), kept("b"), other]) await files.writeBytes(uri, new Uint8Array(1));
  const left = async () => {
    await deleteExpiredMessages(); // as every second
    const found = await Promise.all([kept("a"), kept("b"), other].map(files.info));
    return found.map(({ exists }) => exists);
  };
  // Two posts share picture b, so dropping the first two posts frees a but not b. The last URI
  // names a cache file, which must survive even the deletion of the whole feed.
  const uris = ["blob:a:key:nonce", "blob:b:key:nonce", "blob:b:key:nonce", "cache:other.jpg"];
  const [first] = posts as [FeedPost];
  const shown = uris.map((uri, i): FeedPost => {
    return { ...first, id: `${i}`, seqNum: i, media: { kind: "image", uri } };
  });
  await saveChannelFeed("pictures", shown);
  expect(await left()).toEqual([true, true, true]);
  await saveChannelFeed("pictures", shown.slice(2)); // one picture is still shown by another post
  expect(await left()).toEqual([false, true, true]);
  await deleteChannelFeed("pictures");
  expect(await left()).toEqual([false, false, true]);
});
