import { writtenTime } from "@/i18n/writtenTime";
import { isSameLocalDay, timeOfDay } from "@/screens/chats/bubble/dayLabel";
import { DAY_MS } from "@/utils/durations";

/** When a message was written, as short as it can be told: by time, weekday or date. */
export function foundTime(time: number, now = Date.now()): string {
  if (isSameLocalDay(time, now)) return timeOfDay(time);
  const isThisWeek = Math.floor((now - time) / DAY_MS) < 7;
  return writtenTime(
    time,
    isThisWeek ? { weekday: "short" } : { day: "2-digit", month: "2-digit" },
  );
}
