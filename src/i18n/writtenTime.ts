import { i18n } from "./translator";

/** The phone's region says how days and hours are written, where it speaks the app's language. */
function localeOf(language: string): string {
  const { locale } = new Intl.DateTimeFormat().resolvedOptions();
  return locale.startsWith(language) ? locale : language;
}

/** Making one takes longer than drawing a message. */
const formats = new Map<string, Intl.DateTimeFormat>();

/** The phone's engine keeps the zone for that many stretches of days, those that it looked up last. */
const KEPT_STRETCHES = 32;
const FIRST_YEAR = 1970;

/**
 * For each return to the screen: people travel. One day more than the engine keeps, each of another year,
 * takes the place of all that it knows. The formats keep the zone that they were made in.
 */
export function forgetTimeZone(): void {
  for (let more = 0; more <= KEPT_STRETCHES; more++) new Date(FIRST_YEAR + more, 0).getHours();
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
