import { notifications } from "@/platform/notifications";
import { usePreferences } from "@/store/preferences";
import { dismissWhere } from "./dismissal";
import { isOfActiveProfile } from "./notify";

/** Notifications that were right when they came, until the user decided otherwise. None fails. */

/** Also of what this person has written to groups. */
export const withdrawNotificationsFrom = (orvelId: string): Promise<void> =>
  dismissWhere((data) => data.fromOrvelId === orvelId && isOfActiveProfile(data));

/** They show names and words that new ones hide. */
export const withdrawNotifications = (): Promise<void> =>
  notifications.dismissAll().catch(() => {});

usePreferences.subscribe(({ notifPreview }, before) => {
  if (before.notifPreview && !notifPreview) void withdrawNotifications();
});
