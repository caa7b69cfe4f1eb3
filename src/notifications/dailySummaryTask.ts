import { backgroundTasks } from "@/platform/backgroundTasks";

/** Stands apart from its work, which needs the whole app. */

export const DAILY_SUMMARY_TASK = "orvel.daily-summary";
const INTERVAL_MS = 3_600_000;

export const registerDailySummaryTask = (): Promise<void> =>
  backgroundTasks.repeat(DAILY_SUMMARY_TASK, INTERVAL_MS).catch(() => {});
