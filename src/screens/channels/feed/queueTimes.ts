/*
 * Words the time left until a scheduled post, using at most two units.
 */
import type { TFunction } from "i18next";
import { countdownOf } from "@/screens/chats/schedule/countdown";

/** "1H 30M" */
export function formatCountdown(leftMs: number, translate: TFunction): string {
  const left = countdownOf(leftMs);
  if (!left) return translate("channels.dueNow");
  const { days, hours, minutes } = left;
  // Days stand alone and the rest is dropped: 83 hours read "3D". Below 48 hours, hours are used.
  if (days > 0) return translate("channels.dueInDays", { days });
  if (hours === 0) return translate("channels.dueInMinutes", { minutes });
  return minutes > 0
    ? translate("channels.dueInHoursMinutes", { hours, minutes })
    : translate("channels.dueInHours", { hours });
}
