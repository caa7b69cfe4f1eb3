/*
 * Checks that a link's age is an absolute difference: with the clock put back an hour it is 3,600
 * s, far over the 20 s limit.
 */
import { afterEach, expect, test, vi } from "vitest";
import { beginLink, closeAllLinks, isRecentLink } from "./links";

afterEach(() => {
  closeAllLinks();
  vi.useRealTimers();
});

test("a connection may take a while to come about, but not longer once the clock was put back", () => {
  vi.useFakeTimers({ now: 1_700_000_000_000 });
  const link = beginLink("ben", "asked");
  expect(isRecentLink(link)).toBe(true);
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(isRecentLink(link)).toBe(false);
});
