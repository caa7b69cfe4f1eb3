import { isSameLocalDay, timeOfDay } from "@/screens/chats/bubble/dayLabel";
import { DAY_MS } from "@/utils/durations";

let weekday: Intl.DateTimeFormat | undefined;
let dayAndMonth: Intl.DateTimeFormat | undefined;

/** When a message was written, as short as it can be told: by time, weekday or date. */
export function foundTime(time: number, now = Date.now()): string {
  if (isSameLocalDay(time, now)) return timeOfDay(time);
  if (Math.floor((now - time) / DAY_MS) < 7) {
    weekday ??= new Intl.DateTimeFormat([], { weekday: "short" });
    return weekday.format(time);
  }
  dayAndMonth ??= new Intl.DateTimeFormat([], { day: "2-digit", month: "2-digit" });
  return dayAndMonth.format(time);
}
