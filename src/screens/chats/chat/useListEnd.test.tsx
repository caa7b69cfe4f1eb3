/*
 * Checks when the list follows new messages, by reading the threshold that the hook hands to it
 * instead of drawing a list. Each test feeds scroll offsets, leads or new props through `openList`
 * and lets the clock run where the hook has to notice that the list rests.
 */
import { act, renderHook } from "@testing-library/react";
import { startTransition } from "react";
import type { NativeScrollEvent, NativeSyntheticEvent } from "react-native";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useListEnd } from "./useListEnd";

/**
 * Longer than the 500 ms after which the hook takes the list to be at rest.
 */
const RESTED_MS = 1_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openList(first = { listKey: "a", hasNewer: false }) {
  const { result, rerender } = renderHook(
    ({ listKey, hasNewer }) => useListEnd(listKey, hasNewer),
    {
      initialProps: first,
    },
  );
  return {
    rerender,
    scroll: (y: number) =>
      act(() =>
        result.current.onScroll({
          nativeEvent: { contentOffset: { y } },
        } as NativeSyntheticEvent<NativeScrollEvent>),
      ),
    lead: () => act(() => result.current.lead()),
    rest: () => act(() => vi.advanceTimersByTime(RESTED_MS)),
    /** A message comes while the list is so far from its end. */
    goesFrom(points: number): boolean {
      // Without a threshold the list stays where it is; -1 makes even a distance of 0 fail.
      const reach = result.current.keepPlace?.autoscrollToTopThreshold ?? -1;
      return points * devicePixelRatio <= reach;
    },
    isAway: () => result.current.isAway,
  };
}

test("it goes to new messages while it glides to others, and not from where somebody has led it", () => {
  const list = openList();
  // No `lead` and no rest yet, so this counts as gliding and the reach stays unlimited.
  list.scroll(400);
  expect(list.goesFrom(400)).toBe(true);
  list.scroll(0);
  // From here only 80 points count as near, until the list is back at 0.
  list.lead();
  list.scroll(400);
  expect([list.goesFrom(80), list.goesFrom(400), list.isAway()]).toEqual([true, false, true]);
  list.scroll(0);
  expect([list.goesFrom(400), list.isAway()]).toEqual([true, false]);
});

test("a screen reader leads it too, and touches nothing", () => {
  const list = openList();
  list.scroll(400);
  // Once the timer fires, an offset of 400 is enough to narrow the reach without `lead`.
  list.rest();
  expect(list.goesFrom(400)).toBe(false);
});

test("pages that are loaded are no news, and neither is the last one", () => {
  const list = openList();
  list.rerender({ listKey: "b", hasNewer: true });
  list.rest();
  expect(list.goesFrom(0)).toBe(false);
  // The last page is here, but the hook holds still until the list has rested.
  list.rerender({ listKey: "b", hasNewer: false });
  expect(list.goesFrom(0)).toBe(false);
  list.scroll(3000);
  list.rest();
  expect([list.goesFrom(80), list.goesFrom(400)]).toEqual([true, false]);
});

test("another list begins at its end, also if it is drawn before React has done with the scrolling", () => {
  const list = openList();
  for (const y of [400, 410, 420]) list.scroll(y); // React keeps the third for later: it changes nothing
  act(() => startTransition(() => list.rerender({ listKey: "b", hasNewer: false })));
  expect(list.isAway()).toBe(false);
});
