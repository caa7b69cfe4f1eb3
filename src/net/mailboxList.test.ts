/*
 * Checks that a list counts as run out once both clocks have reached its end, here day 60, so that
 * one wrong clock can't end it early.
 */
import { afterEach, expect, test, vi } from "vitest";
import { DAY_MS } from "@/utils/durations";
import { hasRunOut, LIST_DAYS } from "./mailboxList";
import { learnRelayTime } from "./relayClock";

afterEach(() => vi.useRealTimers());

test.each([
  // days on by the phone's clock, and by the relay's word
  [59, 59, false],
  [59, 60, false],
  [60, 59, false],
  [60, 60, true],
])(
  "a list of mailboxes on day %i, which the relay calls %i, has run out: %s",
  (own, told, isOver) => {
    // Faking Date alone leaves real timers running.
    vi.useFakeTimers({ now: own * DAY_MS, toFake: ["Date"] });
    learnRelayTime(JSON.stringify({ error: "stale_signature", now: told * DAY_MS }));
    expect(hasRunOut({ firstDay: 0, ids: new Uint8Array(LIST_DAYS * 16) })).toBe(isOver);
  },
);
