import { expect, test } from "vitest";
import type { FeedPost } from "@/types/feed";
import { keepOnlyChannelFeeds, loadChannelFeed, saveChannelFeed, withDb } from "./local";

test("keeps the newest 500 posts; an unreadable feed is empty", async () => {
  const posts = Array.from({ length: 501 }, (_, seqNum): FeedPost => {
    return {
      id: `c:${seqNum}`,
      from: "a",
      body: "b",
      senderName: null,
      media: null,
      ts: 1,
      seqNum,
    };
  });
  await saveChannelFeed("c", posts);
  expect(await loadChannelFeed("c")).toEqual(posts.slice(1));
  await saveChannelFeed("left", posts);
  await keepOnlyChannelFeeds(["c"]);
  expect(await loadChannelFeed("left")).toEqual([]);
  expect(await loadChannelFeed("c")).toHaveLength(500);
  await withDb((db) => db.run("UPDATE channel_feed SET posts_enc = 'encv1:x'"));
  expect(await loadChannelFeed("c")).toEqual([]);
  expect(await loadChannelFeed("none")).toEqual([]);
});
