import { DAY_MS } from "@/utils/durations";

export const isSameLocalDay = (a: number, b: number): boolean =>
  new Date(a).toDateString() === new Date(b).toDateString();

/** What stands above the first message of a day. */
export function dayLabel(time: number, today: string, yesterday: string): string {
  const now = Date.now();
  if (isSameLocalDay(time, now)) return today;
  if (isSameLocalDay(time, now - DAY_MS)) return yesterday;
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  return new Date(time).toLocaleDateString([], {
    day: "numeric",
    month: "long",
    ...(!isThisYear && { year: "numeric" }),
  });
}

/** Making one takes longer than drawing a message. */
let clock: Intl.DateTimeFormat | undefined;

/** With two digits each, as the phone's region writes it. Empty for what is no time, as others may send. */
export function timeOfDay(time: number): string {
  clock ??= new Intl.DateTimeFormat([], { hour: "2-digit", minute: "2-digit" });
  return Number.isNaN(new Date(time).getTime()) ? "" : clock.format(time);
}
