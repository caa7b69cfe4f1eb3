import { backgroundTasks } from "@/platform/backgroundTasks";

/** Stands apart from its work, which needs the whole app. */

export const CHANNEL_SYNC_TASK = "orvel.channel-sync";

export const registerChannelBackgroundSync = (): Promise<void> =>
  backgroundTasks.repeat(CHANNEL_SYNC_TASK).catch(() => {});
