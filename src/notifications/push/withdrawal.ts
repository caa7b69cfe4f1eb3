import { notifications } from "@/platform/notifications";
import { usePreferences } from "@/store/preferences";
import { parseNotificationData } from "./data";
import { isOfActiveProfile } from "./notify";

/** Notifications that were right when they came, until the user decided otherwise. None fails. */

/** Also of what this person has written to groups. */
export async function withdrawNotificationsFrom(orvelId: string): Promise<void> {
  const shown = await notifications.shown().catch(() => []);
  const theirs = shown.filter((notification) => {
    const data = parseNotificationData(notification.data);
    return data.fromOrvelId === orvelId && isOfActiveProfile(data);
  });
  await Promise.allSettled(theirs.map(({ id }) => notifications.dismiss(id)));
}

/** They show names and words that new ones hide. */
export const withdrawNotifications = (): Promise<void> =>
  notifications.dismissAll().catch(() => {});

usePreferences.subscribe(({ notifPreview }, before) => {
  if (before.notifPreview && !notifPreview) void withdrawNotifications();
});
