import { backgroundTasks } from "@/platform/backgroundTasks";

/** Stands apart from its work, which needs the whole app. */

export const DAILY_SUMMARY_TASK = "orvel.daily-summary";

export const registerDailySummaryTask = (): Promise<void> =>
  backgroundTasks.repeat(DAILY_SUMMARY_TASK).catch(() => {});
