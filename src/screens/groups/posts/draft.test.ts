/*
 * Checks the pure helpers behind the post editor: countdowns and time labels, the way a saved post
 * turns back into a draft, file names and links. Dates are built from local parts and texts come
 * from the English translation, so the results depend neither on the time zone nor on the language
 * of the machine.
 */
import { expect, test } from "vitest";
import i18n from "@/i18n";
import { typedText } from "@/socket/typedText";
import { DEFAULT_POST_OPTIONS } from "@/store/scheduledMessages";
import { acceptLink, draftOf, extensionOf, shortName } from "./draft";
import {
  chipSendAt,
  formatCountdown,
  formatWhenBig,
  formatWhenSub,
  offersToday,
} from "./postTimes";

const MINUTE_MS = 60_000;
const t = i18n.getFixedT("en");
/**
 * Months count from 0, as in `Date`: 11 is December and 0 is January.
 */
const at = (...date: [number, number, number, number, number]) => new Date(...date).getTime();

// The edges of rounding: 29,999 ms is still 0 minutes, while 59.5 minutes round up to a full hour
// and lose the minutes.
test.each([
  [-5000, "NOW"],
  [MINUTE_MS / 2 - 1, "IN 0 MIN"],
  [59.5 * MINUTE_MS, "IN 1 H"],
  [90 * MINUTE_MS, "IN 1 H 30 M"],
  [48 * 60 * MINUTE_MS, "IN 2 D"],
])("%i ms: %s", (leftMs, text) => {
  expect(formatCountdown(leftMs, t)).toBe(text);
});

// 17:44 is the last minute at which this evening is offered. The other lines make sure that
// tomorrow crosses into the new year.
test("times on the last evening of a year", () => {
  const now = at(2024, 11, 31, 17, 44);
  expect(offersToday(now)).toBe(true);
  expect(offersToday(now + MINUTE_MS)).toBe(false);
  expect(chipSendAt("tomorrow", null, now)).toBe(at(2025, 0, 1, 9, 0));
  expect(formatWhenBig(at(2025, 0, 1, 0, 5), t, now)).toBe("Tomorrow · 00:05");
  expect(formatWhenBig(at(2025, 0, 5, 9, 0), t, now)).toBe("05/01 · 09:00");
  expect(formatWhenSub(at(2025, 0, 5, 9, 0))).toBe("SUN 5 JAN");
});

// The text starts like a poll's marker, so it has to survive the guard that `typedText` puts on
// and `draftOf` takes off.
test("a saved post comes back as it was typed", () => {
  const text = "[poll: or not?";
  const saved = { text: typedText(text), options: DEFAULT_POST_OPTIONS };
  expect(draftOf({ id: "post", sendAt: 1, status: "pending" }, saved).text).toBe(text);
});

// Only a draft loses a time that has passed; the other two keep theirs.
test.each([
  ["draft", -1, "tomorrow"],
  ["draft", 1, "custom"],
  ["pending", -1, "custom"],
  ["failed", -1, "custom"],
] as const)("a %s whose time is %i minutes ahead opens with %s", (status, minutes, chip) => {
  const row = { id: "post", sendAt: Date.now() + minutes * MINUTE_MS, status };
  expect(draftOf(row, { text: "Hi", options: DEFAULT_POST_OPTIONS }).chip).toBe(chip);
});

// "extension" has nine characters, one more than is accepted. A name of 23 is cut to 19 and the
// ellipsis.
test("names of files", () => {
  expect(["Report.PDF", "archive.tar.gz", "README", "a.extension"].map(extensionOf)).toEqual([
    "pdf",
    "gz",
    "bin",
    "bin",
  ]);
  expect([shortName("x".repeat(22)), shortName("x".repeat(23))]).toEqual([
    "x".repeat(22),
    `${"x".repeat(19)}…`,
  ]);
});

test.each([
  ["orvel.example/a", "https://orvel.example/a"],
  ["HTTP://a.b", "HTTP://a.b"],
  ["https://a. b", null],
  ["nodot/a.b", null],
  ["", null],
])("the link %j becomes %j", (typed, url) => {
  expect(acceptLink(typed)).toBe(url);
});
