/*
 * Pins down the wording and rounding of countdowns, and the local format of a post's date.
 */
import { expect, test } from "vitest";
import i18n from "@/i18n";
import { formatQueueWhen } from "@/screens/chats/schedule/dateTime";
import { formatCountdown } from "./queueTimes";

const MINUTE_MS = 60_000;

// Minutes are rounded: 29,999 ms give 0, 30,000 ms give 1.
test.each([
  [0, "NOW"],
  [MINUTE_MS / 2 - 1, "0 MIN"],
  [MINUTE_MS / 2, "1 MIN"],
  [60 * MINUTE_MS - 1, "1H"],
  [90 * MINUTE_MS, "1H 30M"],
  [(48 * 60 - 1) * MINUTE_MS, "47H 59M"],
  [48 * 60 * MINUTE_MS, "2D"],
  [83 * 60 * MINUTE_MS, "3D"],
])("%i ms: %s", (leftMs, text) => {
  expect(formatCountdown(leftMs, i18n.t)).toBe(text);
});

// Months count from 0, so 11 is December.
test("a date in local time", () => {
  expect(formatQueueWhen(new Date(2024, 11, 5, 9, 5).getTime())).toBe("THU 5 DEC · 09:05");
});
