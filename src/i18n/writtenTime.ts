import { i18n } from "./translator";

/** The phone's region says how days and hours are written, where it speaks the app's language. */
function localeOf(language: string): string {
  const { locale } = new Intl.DateTimeFormat().resolvedOptions();
  return locale.startsWith(language) ? locale : language;
}

/** Making one takes longer than drawing a message. */
const formats = new Map<string, Intl.DateTimeFormat>();

const FIRST_YEAR = 1970;
const LAST_YEAR = 2036;

/**
 * For each return to the screen: people travel. The phone's engine keeps the zone for the last 32 days that
 * it has looked up, and so forgets them for others. The formats keep the one that they were made in.
 */
export function forgetTimeZone(): void {
  for (let year = FIRST_YEAR; year <= LAST_YEAR; year++) new Date(Date.UTC(year, 0)).getHours();
  formats.clear();
}

/** Field by field, for not every engine knows `dateStyle`. */
export const DAY_AND_TIME: Intl.DateTimeFormatOptions = {
  year: "numeric",
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "2-digit",
};

/** In the app's language. Empty for what is no time, as others may send. */
export function writtenTime(time: number, options: Intl.DateTimeFormatOptions): string {
  if (Number.isNaN(new Date(time).getTime())) return "";
  const key = [i18n.language, JSON.stringify(options)].join();
  const format = formats.get(key) ?? new Intl.DateTimeFormat(localeOf(i18n.language), options);
  formats.set(key, format);
  return format.format(time);
}
