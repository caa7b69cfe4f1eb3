import { backgroundTasks } from "@/platform/backgroundTasks";
import { pause } from "@/platform/time/pause";
import { isConnected } from "@/socket/relaySocket";
import { useChannels } from "@/store/channels";
import { CHANNEL_SYNC_TASK } from "./channelSyncTask";
import { CONNECTING_LIMIT_MS, connectForTask } from "./connectForTask";
import { untilRung } from "./untilRung";

export { CHANNEL_SYNC_TASK, registerChannelBackgroundSync } from "./channelSyncTask";

/** New posts of public channels, while nobody uses the app. */

const POLL_MS = 250;
const KEEP_ALIVE_MS = 10_000;

async function untilConnected(): Promise<boolean> {
  const endsAt = Date.now() + CONNECTING_LIMIT_MS;
  while (!isConnected() && Date.now() < endsAt) await pause(POLL_MS);
  return isConnected();
}

/** Gives how many posts are new. Fails when no relay can be reached at all. */
export async function runChannelBackgroundSync(): Promise<number> {
  const identity = await connectForTask();
  if (!identity || !(await untilConnected())) return 0;
  const count = await useChannels.getState().syncSubscribedForBackground(identity);
  await pause(KEEP_ALIVE_MS);
  return count;
}

backgroundTasks.define(CHANNEL_SYNC_TASK, async () => {
  await runChannelBackgroundSync().finally(untilRung);
});
