import { backgroundTasks } from "@/platform/backgroundTasks";

/** Stands apart from its work, which needs the whole app. */

export const CHANNEL_SYNC_TASK = "orvel.channel-sync";
const INTERVAL_MS = 900_000;

export const registerChannelBackgroundSync = (): Promise<void> =>
  backgroundTasks.repeat(CHANNEL_SYNC_TASK, INTERVAL_MS).catch(() => {});
