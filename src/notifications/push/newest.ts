import { notifications } from "@/platform/notifications";
import { type NotificationData, parseNotificationData } from "./data";

/**
 * Android shows no more than 25 to 50 notifications of an app, and takes no newer ones then: whoever
 * writes much would hide all others.
 */

let count = 0;

/** For the id of a notification: the newer, the later in the alphabet. */
export const idInOrder = (start: string): string =>
  `${start}${Date.now()} ${String(count++).padStart(9, "0")}`;

/** Of the notifications with such ids that `isOne` names, the older ones go. */
export async function keepNewest(
  start: string,
  maxShown: number,
  isOne: (data: NotificationData) => boolean,
): Promise<void> {
  const shown = await notifications.shown().catch(() => []);
  const ids = shown
    .filter(({ id, data }) => id.startsWith(start) && isOne(parseNotificationData(data)))
    .map(({ id }) => id)
    .sort();
  await Promise.allSettled(ids.slice(0, -maxShown).map((id) => notifications.dismiss(id)));
}
