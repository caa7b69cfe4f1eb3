/*
 * Checks the two session decisions on fixed times, so no real clock matters. Placement gets its
 * facts directly; the verdict on an unreadable message starts from one broken-session case, in
 * which a row replaces at most one fact.
 */
import { expect, test } from "vitest";
import { judgeUnreadable, placeSession, type UnreadableMessage } from "./sessionRules";

const HOUR_MS = 3_600_000;
const NOW = 1_700_000_000_000;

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

test("a message in the current session leaves it there, however old it is", () => {
  // Being held and the sending time 0 would each give "aside", so this passes only if the current
  // session is recognised first.
  expect(placeSession(true, { isHeld: true, readAt: NOW }, 0)).toBe("current");
});

const BROKEN: UnreadableMessage = {
  sentAt: NOW,
  opening: "none",
  isSpent: false,
  current: { readAt: NOW - HOUR_MS, createdAt: NOW - HOUR_MS },
};

// The last two rows lie on either side of the five-minute clock margin: a session created an hour
// after the message gives "never", one created 1000 ms after it still "broken_session".
test.each<[string, Partial<UnreadableMessage>, ReturnType<typeof judgeUnreadable>]>([
  ["the peer writes in another session", {}, "broken_session"],
  ["its number was read already", { isSpent: true }, "never"],
  ["its opening was used", { opening: "used" }, "never"],
  ["its opening can't be answered", { opening: "new" }, "not_now"],
  ["there is no session", { current: null }, "not_now"],
  ["the session has read a later one", { sentAt: NOW - 2 * HOUR_MS }, "never"],
  [
    "it is older than a session in which nothing was read",
    { current: { readAt: null, createdAt: NOW + HOUR_MS } },
    "never",
  ],
  [
    "it is hardly older than the session",
    { current: { readAt: null, createdAt: NOW + 1000 } },
    "broken_session",
  ],
])("unreadable, and %s", (_, facts, verdict) => {
  // The spread is shallow: a row that gives `current` replaces it whole, so it needs both times.
  expect(judgeUnreadable({ ...BROKEN, ...facts })).toBe(verdict);
});
