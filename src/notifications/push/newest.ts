import { notifications } from "@/platform/notifications";
import { type NotificationData, parseNotificationData } from "./data";

/**
 * Android shows no more than 25 to 50 notifications of an app, and takes no newer ones then: whoever
 * writes much would hide all others.
 */

let count = 0;

const shownWith = async (start: string) =>
  (await notifications.shown().catch(() => [])).filter(({ id }) => id.startsWith(start));

/**
 * For new notifications, oldest first. The newer one is, the later its id in the alphabet: also after
 * those that were shown before the clock was put back.
 */
export async function idsInOrder(start: string, length: number): Promise<string[]> {
  const shownAt = (await shownWith(start)).map(({ id }) =>
    Number.parseInt(id.slice(start.length), 10),
  );
  const time = Math.max(Date.now(), ...shownAt.map((at) => (at || 0) + 1));
  return Array.from({ length }, () => `${start}${time} ${String(count++).padStart(9, "0")}`);
}

/** Of the notifications with such ids that `isOne` names, the older ones go. */
export async function keepNewest(
  start: string,
  maxShown: number,
  isOne: (data: NotificationData) => boolean,
): Promise<void> {
  const ids = (await shownWith(start))
    .filter(({ data }) => isOne(parseNotificationData(data)))
    .map(({ id }) => id)
    .sort();
  await Promise.allSettled(ids.slice(0, -maxShown).map((id) => notifications.dismiss(id)));
}
