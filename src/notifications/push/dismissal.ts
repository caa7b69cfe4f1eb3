import { notifications } from "@/platform/notifications";
import { type NotificationData, parseNotificationData } from "./data";

/** Takes away what is shown, where `isOver` says so. Never fails. */
export async function dismissWhere(
  isOver: (data: NotificationData, id: string) => boolean,
): Promise<void> {
  const shown = await notifications.shown().catch(() => []);
  const over = shown.filter(({ id, data }) => isOver(parseNotificationData(data), id));
  await Promise.allSettled(over.map(({ id }) => notifications.dismiss(id)));
}
