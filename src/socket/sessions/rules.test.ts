/*
 * Checks where a session goes once a message was read in it, and whether an unreadable message
 * predates the current session.
 */
import { expect, test } from "vitest";
import { isFromBefore, placeSession } from "./rules";

const HOUR_MS = 3_600_000;
const NOW = 1_700_000_000_000;

// The two rows that end "aside" have one cause each: the held session has no `readAt`, and the
// late opening meets one that isn't held.
test.each([
  { what: "the first opening", current: null, sentAt: NOW, place: "adopted" },
  {
    what: "a new opening",
    current: { isHeld: false, readAt: NOW - 1 },
    sentAt: NOW,
    place: "adopted",
  },
  {
    what: "an opening while ours wins",
    current: { isHeld: true, readAt: null },
    sentAt: NOW,
    place: "aside",
  },
  {
    what: "an opening that came late",
    current: { isHeld: false, readAt: NOW },
    sentAt: NOW - 1,
    place: "aside",
  },
] as const)("$what: $place", ({ current, sentAt, place }) => {
  expect(placeSession(false, current, sentAt)).toBe(place);
});

// Being held and a send time of 0 would each give "aside" if they were looked at.
test("a message in the current session leaves it there, however old it is", () => {
  expect(placeSession(true, { isHeld: true, readAt: NOW }, 0)).toBe("current");
});

// The margin is 300,000 ms: a session created 1,000 ms after the message stays within it, one
// created 3,600,000 ms after doesn't.
test.each([
  ["later than the last one that was read", NOW, { readAt: NOW - 1, createdAt: 0 }, false],
  ["overtaken by one that was read", NOW, { readAt: NOW + 1, createdAt: 0 }, true],
  ["older than the session", NOW, { readAt: null, createdAt: NOW + HOUR_MS }, true],
  ["hardly older than the session", NOW, { readAt: null, createdAt: NOW + 1000 }, false],
])("an unreadable message, %s", (_, sentAt, current, isBefore) => {
  expect(isFromBefore(sentAt, current)).toBe(isBefore);
});
