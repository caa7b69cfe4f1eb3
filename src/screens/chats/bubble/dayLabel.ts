/*
 * Puts a message's time into words: a heading for its day and a clock time of its own, both in
 * local time.
 */
import { writtenTime } from "@/i18n/writtenTime";
import { DAY_MS } from "@/utils/durations";

export const isSameLocalDay = (a: number, b: number): boolean =>
  new Date(a).toDateString() === new Date(b).toDateString();

/** What stands above the first message of a day. */
export function dayLabel(time: number, today: string, yesterday: string): string {
  const now = Date.now();
  if (isSameLocalDay(time, now)) return today;
  if (isSameLocalDay(time, now - DAY_MS)) return yesterday;
  // The year is written only where it differs from the current one, so last December still reads
  // clearly in January.
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  return writtenTime(time, {
    day: "numeric",
    month: "long",
    ...(!isThisYear && { year: "numeric" }),
  });
}

const CLOCK: Intl.DateTimeFormatOptions = { hour: "2-digit", minute: "2-digit" };

/** With two digits each. */
export const timeOfDay = (time: number): string => writtenTime(time, CLOCK);
