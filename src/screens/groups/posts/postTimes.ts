/*
 * Turns the chosen time chip into the moment of sending, and moments into the labels that the
 * editor and the queue show. Functions that depend on the present take `now` as an argument, some
 * with the clock as default, so that one moment can be used throughout and tests can fix it.
 */
import type { TFunction } from "i18next";
import { countdownOf } from "@/screens/chats/schedule/countdown";
import { shortDay, timeOf } from "@/screens/chats/schedule/dateTime";
import { HOUR_MS } from "@/utils/durations";
import { twoDigits } from "@/utils/twoDigits";

/** When a post is to go out, and how that reads. All in the phone's own time. */

export type TimeChip = "1h" | "today" | "tomorrow" | "custom";

const EVENING = 18;
const MORNING = 9;
/** Later than this, this evening isn't offered any more. */
const LAST_OFFER = { hour: 17, minute: 45 };

/**
 * Counts in calendar days, not in steps of 24 hours, so 9:00 stays 9:00 when the clocks change.
 * `Date` carries a day past the month's end: 31 December plus one is 1 January.
 */
const dayAt = (now: number, daysOn: number, hour: number): number => {
  const date = new Date(now);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysOn, hour).getTime();
};

/**
 * Compares minutes since midnight: 17:44 is 1064 and below 1065, 17:45 no longer is.
 */
export const offersToday = (now: number): boolean => {
  const date = new Date(now);
  const { hour, minute } = LAST_OFFER;
  return date.getHours() * 60 + date.getMinutes() < hour * 60 + minute;
};

/**
 * "today" gives 18:00 even when that has passed; whether it can still be offered is for
 * `offersToday` to say.
 */
export function chipSendAt(chip: TimeChip, customAt: number | null, now = Date.now()): number {
  if (chip === "today") return dayAt(now, 0, EVENING);
  if (chip === "tomorrow") return dayAt(now, 1, MORNING);
  // Both "1h" and "custom" without a time end up an hour from `now`.
  return (chip === "custom" && customAt) || now + HOUR_MS;
}

export function formatCountdown(leftMs: number, translate: TFunction): string {
  const left = countdownOf(leftMs);
  // No countdown is left for a time that has passed.
  if (!left) return translate("groupPosts.dueNow");
  const { days, hours: h, minutes: m } = left;
  // From a day on, just the days are told: 48 hours read "IN 2 D" in English.
  if (days > 0) return translate("groupPosts.inD", { d: days });
  if (h === 0) return translate("groupPosts.inMin", { n: m });
  return m > 0 ? translate("groupPosts.inHM", { h, m }) : translate("groupPosts.inH", { h });
}

/** "Tomorrow · 09:00", "05/01 · 09:00" */
export function formatWhenBig(time: number, translate: TFunction, now = Date.now()): string {
  const date = new Date(time);
  // Compares calendar days, so 00:05 counts as tomorrow even when seen from 17:44 the evening
  // before.
  const isOn = (day: number) => date.toDateString() === new Date(day).toDateString();
  const day = isOn(now)
    ? translate("groupPosts.today")
    : isOn(dayAt(now, 1, MORNING))
      ? translate("groupPosts.tomorrow")
      : `${twoDigits(date.getDate())}/${twoDigits(date.getMonth() + 1)}`;
  return `${day} · ${timeOf(date)}`;
}

/** "SUN 5 JAN" */
export const formatWhenSub = (time: number): string => shortDay(new Date(time)).toUpperCase();
