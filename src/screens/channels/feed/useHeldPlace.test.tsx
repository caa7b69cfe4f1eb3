/*
 * Runs useHeldPlace through loads of different length and size, and checks how many posts it lets
 * through. Only the clock is faked, so the tests decide how long a load took.
 */
import { act, renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { FeedPost } from "@/types/feed";
import { useHeldPlace } from "./useHeldPlace";

/**
 * Numbered from 0, so postsTo(20) ends at seqNum 19. Ben isn't the hook's own user, Anna, so his
 * posts don't release a hold.
 */
const postsTo = (end: number, from = "Ben"): FeedPost[] =>
  Array.from({ length: end }, (_, seqNum) => ({
    id: `${seqNum}`,
    from,
    body: "",
    senderName: null,
    media: null,
    ts: 0,
    seqNum,
  }));

/** Opens a feed that has 20 posts, while the relay has more. */
function openFeed() {
  vi.useFakeTimers({ toFake: ["Date"] });
  const { result, rerender } = renderHook(
    ({ feed, isLoading }) => useHeldPlace(feed, isLoading, "Anna"),
    { initialProps: { feed: postsTo(20), isLoading: true } },
  );
  return {
    end: () => result.current.end,
    showAll: () => act(() => result.current.showAll()),
    show: (feed: FeedPost[], isLoading: boolean) => rerender({ feed, isLoading }),
  };
}
afterEach(() => void vi.useRealTimers());

test("a long history waits for its reader", () => {
  const { end, show, showAll } = openFeed();
  show(postsTo(400), true);
  expect(end()).toBe(20);
  vi.advanceTimersByTime(10_000);
  show(postsTo(2_000), false);
  expect(end()).toBe(20);
  show(postsTo(2_000), true); // another load, a short one
  // The hold still counts from the first load, as a load that begins during a hold doesn't restart
  // the clock. So this one isn't short.
  show(postsTo(2_001), false);
  expect(end()).toBe(20);
  showAll();
  expect(end()).toBe(2_001);
  show(postsTo(2_100), false);
  expect(end()).toBe(2_100);
});

// Each row meets one condition for following: 25 - 20 = 5 is within the limit of 10, 500 ms is
// under 2,000, or the newest post is Anna's.
test.each([
  ["a few posts", postsTo(25), 10_000],
  ["a short load", postsTo(400), 500],
  ["a post of one's own", [...postsTo(400), ...postsTo(401, "Anna").slice(-1)], 10_000],
])("the feed follows %s", (_, feed, passedMs) => {
  const { end, show } = openFeed();
  show(feed, true);
  vi.advanceTimersByTime(passedMs);
  show(feed, false);
  expect(end()).toBe(feed.length);
});
