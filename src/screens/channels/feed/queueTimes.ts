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
  if (leftMs <= 0) return "NOW";
  const minutes = Math.round(leftMs / 60_000);
  if (minutes < 60) return `${minutes} MIN`;
  const hours = Math.floor(minutes / 60);
  if (hours >= 48) return `${Math.round(hours / 24)}D`;
  const rest = minutes % 60;
  return rest > 0 ? `${hours}H ${rest}M` : `${hours}H`;
}
