import { backgroundTasks } from "@/platform/backgroundTasks";

/** Stands apart from its work, which needs the whole app. */

export const SCHEDULED_SENDER_TASK = "orvel.scheduled-sender";

export const registerScheduledSender = (): Promise<void> =>
  backgroundTasks.repeat(SCHEDULED_SENDER_TASK).catch(() => {});
