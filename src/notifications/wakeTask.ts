import { backgroundTasks } from "@/platform/backgroundTasks";

/** Stands apart from its work, which needs the whole app. */

export const BG_NOTIFICATION_TASK = "orvel.bg-notification";

export const registerBackgroundReconnect = (): Promise<void> =>
  backgroundTasks.runOnNotifications(BG_NOTIFICATION_TASK).catch(() => {});
