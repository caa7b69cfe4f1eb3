import { backgroundTasks } from "@/platform/backgroundTasks";

/** Stands apart from its work, which needs the whole app. */

export const SCHEDULED_SENDER_TASK = "orvel.scheduled-sender";

/** Android makes at least a quarter of an hour of it. */
const INTERVAL_MS = 60_000;

export const registerScheduledSender = (): Promise<void> =>
  backgroundTasks.repeat(SCHEDULED_SENDER_TASK, INTERVAL_MS).catch(() => {});
