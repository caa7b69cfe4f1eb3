import { i18n } from "./translator";

/** The phone's region says how days and hours are written, where it speaks the app's language. */
function localeOf(language: string): string {
  const { locale } = new Intl.DateTimeFormat().resolvedOptions();
  return locale.startsWith(language) ? locale : language;
}

/** Making one takes longer than drawing a message. */
const formats = new Map<string, Intl.DateTimeFormat>();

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
  // Each keeps the time zone that it was made in, and people travel.
  const key = [i18n.language, new Date().getTimezoneOffset(), JSON.stringify(options)].join();
  const format = formats.get(key) ?? new Intl.DateTimeFormat(localeOf(i18n.language), options);
  formats.set(key, format);
  return format.format(time);
}
