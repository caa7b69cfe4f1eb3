import { countdownOf } from "@/screens/chats/schedule/countdown";

/** The times of the queue of scheduled posts, which are the same in every language. */

const DAYS = ["DOM", "LUN", "MAR", "MIE", "JUE", "VIE", "SAB"];
const MONTHS = "ENE FEB MAR ABR MAY JUN JUL AGO SEP OCT NOV DIC".split(" ");

const twoDigits = (value: number): string => String(value).padStart(2, "0");

/** "JUE 5 DIC · 09:05" */
export function formatQueueWhen(time: number): string {
  const date = new Date(time);
  const day = `${DAYS[date.getDay()]} ${date.getDate()} ${MONTHS[date.getMonth()]}`;
  return `${day} · ${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`;
}

/** "1H 30M" */
export function formatCountdown(leftMs: number): string {
  const left = countdownOf(leftMs);
  if (!left) return "NOW";
  const { days, hours, minutes } = left;
  if (days > 0) return `${days}D`;
  if (hours === 0) return `${minutes} MIN`;
  return minutes > 0 ? `${hours}H ${minutes}M` : `${hours}H`;
}
