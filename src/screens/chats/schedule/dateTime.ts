import i18n from "@/i18n";
import { twoDigits } from "@/utils/twoDigits";

/** What is typed as a date and a time of day, both local. */

export const timeOf = (date: Date): string =>
  `${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;

/** Of the fields: "2025-12-31" and "09:05". */
export const writtenDate = (date: Date): [date: string, time: string] => [
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`,
  timeOf(date),
];

// A number pad has no ":", and often no "-".
export const withDashes = (typed: string): string =>
  typed.replace(/^(\d{4})(\d)/, "$1-$2").replace(/^(\d{4}-\d{2})(\d)/, "$1-$2");
export const withColon = (typed: string): string =>
  typed.replace(/^([01]\d|2[0-3]|2(?=[4-9])|[3-9])(\d)/, "$1:$2");

const isWithin = (value: number, least: number, most: number) => value >= least && value <= most;

/** A day beyond the end of its month runs on into the next one. Null when the texts are invalid. */
export function parseDateTime(dateText: string, timeText: string): Date | null {
  const numbers = (text: string, separator: string) =>
    text.split(separator).map((part) => Number.parseInt(part, 10));
  const day = numbers(dateText, "-");
  const time = numbers(timeText, ":");
  if (day.length !== 3 || time.length !== 2) return null;
  const [year = Number.NaN, month = 0, dayOfMonth = 0] = day;
  const [hours = -1, minutes = -1] = time;
  const isValid =
    isWithin(month, 1, 12) &&
    isWithin(dayOfMonth, 1, 31) &&
    isWithin(hours, 0, 23) &&
    isWithin(minutes, 0, 59);
  const date = new Date(year, month - 1, dayOfMonth, hours, minutes);
  return isValid && !Number.isNaN(date.getTime()) ? date : null;
}

/** "Wed 5 Jan" */
export function shortDay(date: Date): string {
  const weekday = i18n.t("schedulePicker.weekdays").split(" ")[date.getDay()];
  const month = i18n.t("schedulePicker.months").split(" ")[date.getMonth()];
  return `${weekday} ${date.getDate()} ${month}`;
}

/** "WED 5 JAN · 09:05" */
export const formatQueueWhen = (time: number): string =>
  `${shortDay(new Date(time)).toUpperCase()} · ${timeOf(new Date(time))}`;

export function previewText(dateText: string, timeText: string): string {
  const date = parseDateTime(dateText, timeText);
  if (!date) return i18n.t("schedulePicker.invalid");
  return i18n.t("schedulePicker.dayAndTime", { day: shortDay(date), time: timeOf(date) });
}
